import type { OfDocument } from "../../../../../shared/projects/project-documents.ts";

/** Under which a draft is kept. */
export const toDraftKey = ({ vaultId, projectId, viewId = "" }: OfDocument): string =>
  [vaultId, projectId, viewId].join(" ");

export function fromDraftKey(key: string): OfDocument {
  const [vaultId = "", projectId, ...viewId] = key.split(" ");
  const document = { vaultId, projectId: Number(projectId) };
  return viewId.join(" ") ? { ...document, viewId: viewId.join(" ") } : document;
}
