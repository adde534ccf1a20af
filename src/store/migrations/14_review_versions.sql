ALTER TABLE local_review_watermark ADD COLUMN algorithm INTEGER;
ALTER TABLE local_review_watermark ADD COLUMN parameters INTEGER;
ALTER TABLE local_review_watermark ADD COLUMN eligibility INTEGER NOT NULL DEFAULT 0;
ALTER TABLE local_review_coverage ADD COLUMN eligibility INTEGER NOT NULL DEFAULT 0;
