-- For the odd version 7, whose requests have the column `action_name` already.
UPDATE meta SET value='df430c142bdaca88' WHERE key='schema_digest';
PRAGMA user_version=14;
