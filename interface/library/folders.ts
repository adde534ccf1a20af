/** Walks through the folder tree. */

import type { FolderNode } from '@/material/types'
import { answersSearch } from '@/shared/text'

export function* allFolders(folders: FolderNode[]): Generator<FolderNode> {
  for (const folder of folders) {
    yield folder
    yield* allFolders(folder.children)
  }
}

/** The folders from the top down to the wanted one; empty when it is gone. */
export function folderPath(folders: FolderNode[], id: string | null | undefined): FolderNode[] {
  for (const folder of folders) {
    if (folder.id === id) return [folder]
    const below = folderPath(folder.children, id)
    if (below.length) return [folder, ...below]
  }
  return []
}

export const pathTitle = (folders: FolderNode[], id: string | null | undefined) =>
  folderPath(folders, id)
    .map((folder) => folder.title)
    .join(' / ')

export const treeDepth = (folders: FolderNode[]): number =>
  folders.reduce((depth, folder) => Math.max(depth, 1 + treeDepth(folder.children)), 0)

/** The folders whose own title, or that of one below them, contains the text. */
export function searchFolders(folders: FolderNode[], text: string): FolderNode[] {
  if (!text.trim()) return folders
  return folders.flatMap((folder) => {
    const children = searchFolders(folder.children, text)
    return children.length || answersSearch(folder.title, text) ? [{ ...folder, children }] : []
  })
}

/** Everything except one branch: a folder can't move below itself. */
export const withoutBranch = (folders: FolderNode[], id: string): FolderNode[] =>
  folders
    .filter((folder) => folder.id !== id)
    .map((folder) => ({ ...folder, children: withoutBranch(folder.children, id) }))
