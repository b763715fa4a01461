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

/** Ends those of documents that are gone. */
export async function forgetSessions(isGone: (document: OfDocument) => Promise<boolean>): Promise<void> {
  for (const [key, session] of Array.from(sessions)) {
    if (!(await isGone(session.document))) continue;
    session.forget();
    sessions.delete(key);
  }
}

/** What was written last, in a project or in all of them, may wait for its turn. Fails if the vault doesn't take it. */
export async function saveDocuments({
  vaultId,
  projectId,
}: Pick<OfProject, "vaultId"> & Partial<OfProject>): Promise<void> {
  const isMeant = ({ document }: DocumentSession) =>
    document.vaultId === vaultId && (projectId === undefined || document.projectId === projectId);
  const open = [...sessions.values()].filter(isMeant);
  await Promise.all(open.map((session) => session.save()));
  if (!open.every(({ isSaved }) => isSaved)) throw new Error("What was written last can’t be saved now.");
}
