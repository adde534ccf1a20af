/** The limits of a search. All blocks of a card are measured in a few drawings, so their number costs little. */
export const layoutPolicy = {
  version: 'card-layout-policy-v11-thorough',
  effort: 'thorough',
  textBlocks: 'auto',
  textMode: 'structure',
  gridMode: 'production',
  hyphenation: 'auto',
  margin: 2,
  backingMargin: 1,
  gap: 2,
  minimumLabelPx: 20,
  minimumViewportLabelPx: 12,
  viewports: [{ width: 1000, height: 800 }],
  /** Recipes that are tried with each form of the texts. */
  maxInitial: 600,
  /** Whole cards drawn of them, to see whether an arrangement holds what its numbers promise. */
  maxFinal: 3,
  maxWorkMs: 12_000,
} as const
