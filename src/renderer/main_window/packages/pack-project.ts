import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type { OfProject } from "../../../../shared/projects/project-requests.ts";
import { ask } from "../bridge/ask.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { pack } from "./package-request.ts";

/** All that it covers: its own documents first. */
export function packProject({ _id: projectId, name }: ProjectResponse): void {
  const readIds = async () => {
    const request: OfProject = { vaultId: activeVaultId(), projectId };
    // Menus are there from the start, and documents are not.
    const { saveDocuments } = await import("../projects/documents/document-sessions.ts");
    await saveDocuments(request);
    const channel = ProjectIpcChannel.LIST_COVERED_ENTRIES;
    return (await ask(channel, request)).blockIds;
  };
  pack({ what: `“${name}”`, readIds, title: name });
}
