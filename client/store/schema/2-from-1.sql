-- Drafts belong to a session, not to one run of it: of the 32 bytes that named them, the last 16 stay. Where two drafts
-- become one, that with text and then the newer one stays, and the other's text is kept as an earlier version. A command
-- that claimed the same draft as another is held for the person to look at.
ALTER TABLE logical_drafts RENAME TO logical_drafts_v1;
CREATE TABLE logical_drafts(target BLOB PRIMARY KEY CHECK(length(target)=16),text BLOB NOT NULL,revision BLOB NOT NULL);
INSERT OR IGNORE INTO logical_drafts(rowid,target,text,revision) SELECT rowid,substr(target,17,16),text,revision FROM logical_drafts_v1 ORDER BY length(text)>0 DESC,rowid DESC;
UPDATE OR IGNORE draft_versions SET target=substr(target,17,16) WHERE length(target)=32;
DELETE FROM draft_versions WHERE length(target)=32;
INSERT OR IGNORE INTO draft_versions(target,revision,text) SELECT substr(o.target,17,16),o.revision,o.text FROM logical_drafts_v1 o WHERE length(o.text)>0 AND NOT EXISTS(SELECT 1 FROM logical_drafts n WHERE n.rowid=o.rowid) ORDER BY o.rowid;
UPDATE OR IGNORE retired_drafts SET target=substr(target,17,16) WHERE length(target)=32;
DELETE FROM retired_drafts WHERE length(target)=32;
ALTER TABLE draft_submission_claims RENAME TO draft_submission_claims_v1;
CREATE TABLE draft_submission_claims(target BLOB NOT NULL CHECK(length(target)=16),revision BLOB NOT NULL,command BLOB NOT NULL UNIQUE,PRIMARY KEY(target,revision));
INSERT OR IGNORE INTO draft_submission_claims(rowid,target,revision,command) SELECT rowid,substr(target,17,16),revision,command FROM draft_submission_claims_v1 ORDER BY rowid;
ALTER TABLE draft_review_holds RENAME TO draft_review_holds_v1;
CREATE TABLE draft_review_holds(command BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=16));
INSERT INTO draft_review_holds(rowid,command,target) SELECT rowid,command,substr(target,17,16) FROM draft_review_holds_v1;
INSERT OR IGNORE INTO draft_review_holds(command,target) SELECT o.command,substr(o.target,17,16) FROM draft_submission_claims_v1 o WHERE NOT EXISTS(SELECT 1 FROM draft_submission_claims n WHERE n.command=o.command) ORDER BY o.rowid;
DROP TABLE draft_review_holds_v1;
DROP TABLE draft_submission_claims_v1;
DROP TABLE logical_drafts_v1;
CREATE INDEX IF NOT EXISTS draft_review_holds_target ON draft_review_holds(target);
DROP INDEX receipt_index_logical;
UPDATE receipt_index SET logical_target=substr(logical_target,17,16) WHERE length(logical_target)=32;
CREATE INDEX IF NOT EXISTS receipt_index_logical ON receipt_index(logical_target,operation,state);
PRAGMA user_version=2;
