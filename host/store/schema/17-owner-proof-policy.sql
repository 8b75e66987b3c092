-- A floor that isn't known breaks the CHECK: better no start than a host that asks for less proof than it was told to.
CREATE TABLE owner_proof_policy(id INTEGER PRIMARY KEY CHECK(id=1),required INTEGER NOT NULL CHECK(required IN (0,1)));
INSERT INTO owner_proof_policy VALUES(1, CASE COALESCE((SELECT value FROM meta WHERE key='owner_proof_floor'),'') WHEN '' THEN 0 WHEN 'required' THEN 1 ELSE -1 END);
DELETE FROM meta WHERE key='owner_proof_floor';
UPDATE meta SET value='a70a7f9e127fb47c' WHERE key='schema_digest';
PRAGMA user_version=17;
