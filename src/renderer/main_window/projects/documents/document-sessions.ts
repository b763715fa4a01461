import type { OfDocument } from "../../../../../shared/projects/project-documents.ts";
import type { OfProject } from "../../../../../shared/projects/project-requests.ts";
import { DocumentSession } from "./document-session.ts";

const sessions = new Map<string, DocumentSession>();

/** Whoever comes back to a document can still undo what was written in it before. */
export function sessionOf(document: OfDocument): DocumentSession {
  const key = JSON.stringify([document.vaultId, document.projectId, document.viewId]);
  const session = sessions.get(key) ?? new DocumentSession(document);
  sessions.set(key, session);
  return session;
}

/** What was written last in a project may wait for its turn. */
export async function saveDocuments({ vaultId, projectId }: OfProject): Promise<void> {
  const isOfProject = ({ document }: DocumentSession) =>
    document.vaultId === vaultId && document.projectId === projectId;
  await Promise.all([...sessions.values()].filter(isOfProject).map((session) => session.save()));
}
