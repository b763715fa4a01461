import { CollectionEntity, CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

/** Which collections belong to which projects. */
export const keyOfProjectLinks = (vaultId: string) =>
  [QueryFamily.CONTENT, vaultId, CollectionEntity.COLLECTIONS, "projects"] as const;

export interface ProjectLink {
  readonly collectionId: number;
  readonly projectId: number;
  readonly isLinked: boolean;
}

/** Adds a collection to a project, or takes it out. */
export async function linkToProject(
  vaultId: string,
  { collectionId, projectId, isLinked }: ProjectLink,
): Promise<void> {
  const channel = isLinked ? CollectionIpcChannel.LINK_PROJECT : CollectionIpcChannel.UNLINK_PROJECT;
  await ask(channel, { vaultId, collectionId, projectId });
  await queryClient.invalidateQueries({ queryKey: keyOfProjectLinks(vaultId) });
}
