-- Tokens of a model that were reported before the turn that they belong to was known.
ALTER TABLE grant_report_ids ADD COLUMN owner TEXT NOT NULL DEFAULT '';
UPDATE grant_report_ids SET owner=command WHERE command!='';
CREATE TABLE grant_model_windows(session TEXT NOT NULL,native_session TEXT NOT NULL,model TEXT NOT NULL,through_command TEXT NOT NULL,unmatched INTEGER NOT NULL,pending INTEGER NOT NULL DEFAULT 0,PRIMARY KEY(session,native_session,model));
WITH messages AS (SELECT session,native_session,SUM(tokens) AS total FROM grant_samples WHERE basis='message' GROUP BY session,native_session) INSERT INTO grant_model_windows(session,native_session,model,through_command,unmatched) SELECT s.session,s.native_session,s.sample,'',MAX(0,s.tokens-COALESCE(m.total,0)) FROM grant_samples s JOIN sessions h ON h.id=s.session LEFT JOIN messages m USING(session,native_session) WHERE s.basis='session_snapshot' AND h.provider='claude';
CREATE TRIGGER grant_late_tokens AFTER UPDATE OF pending ON grant_model_windows WHEN NEW.pending>OLD.pending BEGIN UPDATE grant_totals SET tokens=tokens-(NEW.pending-OLD.pending) WHERE session=NEW.session AND native_session=NEW.native_session; END;
UPDATE meta SET value='699e1a66c7dd400b' WHERE key='schema_digest';
PRAGMA user_version=9;
