import type { OfDocument } from "../../../../../shared/projects/project-documents.ts";
import { DocumentSession } from "./document-session.ts";

const sessions = new Map<string, DocumentSession>();

/** Whoever comes back to a document can still undo what was written in it before. */
export function sessionOf(document: OfDocument): DocumentSession {
  const key = JSON.stringify([document.vaultId, document.projectId, document.viewId]);
  const session = sessions.get(key) ?? new DocumentSession(document);
  sessions.set(key, session);
  return session;
}
