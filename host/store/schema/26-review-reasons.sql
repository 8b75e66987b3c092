ALTER TABLE grant_reviews ADD COLUMN risk_reason TEXT NOT NULL DEFAULT 'The original host review reason is unavailable.';
UPDATE meta SET value='e9a758dd4c09a2ca' WHERE key='schema_digest';
PRAGMA user_version=26;
