-- People whose agents may write to this host's, and the exchanges that made them contacts.
CREATE TABLE contact_exchanges(sequence INTEGER PRIMARY KEY AUTOINCREMENT,slot BLOB NOT NULL UNIQUE CHECK(length(slot)=16),revision INTEGER NOT NULL DEFAULT 1 CHECK(revision>0),phase TEXT NOT NULL CHECK(phase IN ('open','sent','shown','agreed','closed')),peer BLOB NOT NULL CHECK(length(peer) IN (0,32)),mailbox BLOB NOT NULL CHECK(length(mailbox) IN (0,16)),data BLOB NOT NULL,installed INTEGER NOT NULL DEFAULT 0 CHECK(installed IN (0,1)),outcome TEXT NOT NULL DEFAULT '',attempts INTEGER NOT NULL DEFAULT 0 CHECK(attempts BETWEEN 0 AND 255),expires_ms INTEGER NOT NULL DEFAULT 0 CHECK(expires_ms>=0));
CREATE INDEX contact_exchanges_open ON contact_exchanges(phase,slot) WHERE data!=X'';
CREATE INDEX contact_exchanges_peer ON contact_exchanges(peer) WHERE data!=X'';
CREATE TABLE contact_frames(slot BLOB NOT NULL REFERENCES contact_exchanges(slot),idx INTEGER NOT NULL CHECK(idx BETWEEN 0 AND 6),wire BLOB NOT NULL CHECK(length(wire) IN (256,8192)),PRIMARY KEY(slot,idx));
CREATE TABLE contacts(account BLOB NOT NULL PRIMARY KEY CHECK(length(account)=32),policy TEXT NOT NULL,card BLOB NOT NULL,mailbox BLOB NOT NULL CHECK(length(mailbox) IN (0,16)),slot BLOB NOT NULL CHECK(length(slot) IN (0,16)));
CREATE TABLE contact_previous(slot BLOB NOT NULL PRIMARY KEY REFERENCES contact_exchanges(slot),account BLOB NOT NULL,policy TEXT NOT NULL,card BLOB NOT NULL,mailbox BLOB NOT NULL,previous_slot BLOB NOT NULL);
CREATE TABLE contact_fences(account BLOB NOT NULL PRIMARY KEY REFERENCES contacts(account),through_sequence INTEGER NOT NULL);
CREATE TABLE contact_mailbox_revocations(mailbox BLOB NOT NULL PRIMARY KEY CHECK(length(mailbox)=16));
UPDATE meta SET value='0278ed3262c95a30' WHERE key='schema_digest';
PRAGMA user_version=6;
