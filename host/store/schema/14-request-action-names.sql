ALTER TABLE provider_requests ADD COLUMN action_name TEXT;
UPDATE meta SET value='df430c142bdaca88' WHERE key='schema_digest';
PRAGMA user_version=14;
