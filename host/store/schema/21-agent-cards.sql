CREATE TABLE agent_cards(home TEXT PRIMARY KEY REFERENCES sessions(id),name TEXT NOT NULL CHECK(octet_length(name) BETWEEN 1 AND 64),description TEXT NOT NULL CHECK(octet_length(description)<=1024),skills TEXT NOT NULL CHECK(octet_length(skills)<=4096),accepts INTEGER NOT NULL CHECK(accepts BETWEEN 0 AND 3),version INTEGER NOT NULL CHECK(version>=2),editor TEXT NOT NULL CHECK(editor IN ('person','agent')),updated INTEGER NOT NULL);
UPDATE meta SET value='481eae713ab51d9e' WHERE key='schema_digest';
PRAGMA user_version=21;
