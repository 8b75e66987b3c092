CREATE TABLE contact_reports(account BLOB NOT NULL,id BLOB NOT NULL,relationship BLOB NOT NULL,route BLOB,due INTEGER,until_ms INTEGER,code INTEGER,packet BLOB,PRIMARY KEY(account,id),FOREIGN KEY(account,id) REFERENCES a2a_peer_tasks(account,id) ON DELETE CASCADE);
CREATE INDEX contact_report_due ON contact_reports(due) WHERE due IS NOT NULL;
UPDATE meta SET value='5b1d1d734c934791' WHERE key='schema_digest';
PRAGMA user_version=18;
