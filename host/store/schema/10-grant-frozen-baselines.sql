-- What a resumed session had used before its first charged turn stops moving once that turn begins.
ALTER TABLE grant_restore ADD COLUMN frozen INTEGER NOT NULL DEFAULT 0;
ALTER TABLE grant_restore ADD COLUMN upper_baseline INTEGER;
UPDATE grant_restore AS r SET frozen=1,upper_baseline=(SELECT MAX(t.baseline) FROM grant_totals t JOIN grant_samples s USING(session,native_session) WHERE t.session=r.session AND r.native_session IN ('',t.native_session) AND s.basis='session_snapshot') WHERE EXISTS(SELECT 1 FROM grant_turns WHERE session=r.session AND command!='');
CREATE TRIGGER grant_freeze_baseline AFTER INSERT ON grant_turns WHEN NEW.command!='' BEGIN DELETE FROM grant_restore WHERE session=NEW.session AND frozen=0 AND EXISTS(SELECT 1 FROM grant_samples s WHERE s.session=NEW.session AND s.basis='session_snapshot' AND grant_restore.native_session IN ('',s.native_session));UPDATE grant_restore SET frozen=1 WHERE session=NEW.session AND frozen=0; END;
UPDATE meta SET value='21835876c299d2a4' WHERE key='schema_digest';
PRAGMA user_version=10;
