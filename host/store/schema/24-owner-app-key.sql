CREATE TABLE owner_app_key(id INTEGER PRIMARY KEY CHECK(id=1),key TEXT NOT NULL CHECK(length(key)=130 AND key NOT GLOB '*[^0-9a-f]*'),enrolled_at INTEGER NOT NULL);
UPDATE meta SET value='5e0f1ab7e0cd4684' WHERE key='schema_digest';
PRAGMA user_version=24;
