import { type ZodType, z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { toScopeParams } from "../../agent/memory/scope/scope-params.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import type { CollectionService, ResolvedCollection } from "../collection-service.ts";
import {
  type CollectionResolveReceipt,
  GovernedCollectionSchema,
} from "../resolution/governed-collection.ts";
import type { VanishedItem } from "../resolution/mark-vanished-items.ts";
import { ROOM } from "../resolution/read-governed-collection.ts";
import { collectionAction, refuse } from "./collection-action.ts";
import { findRestOfCollection, projectCollection } from "./project-collection.ts";

export interface ResolveActionParts {
  readonly collectionService: CollectionService;
  readonly publishResolvedEvent: (event: CollectionResolved) => void;
  readonly makeTombstoneCallback: (collectionGuid: string, vaultId: string) => (item: VanishedItem) => void;
}

/** What a read of a collection's blocks came to. */
export interface CollectionResolved extends Omit<CollectionResolveReceipt, "authority"> {
  readonly guid: string;
  readonly collectionGuid: string;
  readonly collectionId: number;
  readonly vaultId: string;
  readonly actorId: string;
}

const RequestSchema = z.object({
  vaultId: z.string().min(1),
  guid: z.string().min(1),
  offset: z.int().min(0).default(0).describe("How many items to pass over"),
});

const ResolvedCollectionSchema = z.discriminatedUnion("success", [
  GovernedCollectionSchema.extend({ success: z.literal(true) }),
  z.object({ success: z.literal(false), error: z.string() }),
]) as ZodType<ResolvedCollection>;

/** The only action that gives the texts of a collection. It keeps to what its caller may read. */
export function createResolveAction(parts: ResolveActionParts): ActionDefinition {
  return collectionAction({
    ...MCP_READ_PRESET,
    id: "collection.resolve",
    name: "Resolve Collection",
    description: `Get the texts of a collection's items in their order, as far as the caller may read them. \
The collection is named by its guid, which collection.list tells`,
    inputSchema: RequestSchema,
    outputSchema: ResolvedCollectionSchema,
    forModels: { project: projectCollection, findRest: findRestOfCollection },
    dataScope: { kind: "custom", needsScope: true },
    tags: ["collection", "read", "resolve"],
    run: (request, invocation) => resolveFor(invocation, request, parts),
    refuse,
  });
}

async function resolveFor(
  invocation: ActionInvocationContext,
  { vaultId, guid, offset }: z.infer<typeof RequestSchema>,
  { collectionService, publishResolvedEvent, makeTombstoneCallback }: ResolveActionParts,
): Promise<ResolvedCollection> {
  const { actorId, type: actorType, capabilities } = invocation.ctx;
  const { datastoreScope } = capabilities.data;
  if (actorType !== "user" && !datastoreScope) {
    const message = "collection.resolve: scope-required — non-user actor resolved with no datastoreScope";
    invocation.logger.warn(message, { vaultId, guid, actorId, actorType });
    return refuse("scope-required");
  }
  const scope = {
    reader: readingScopeOf(invocation, vaultId),
    room: { ...ROOM, offset },
    ...(datastoreScope && { datastoreScope, effectiveScopeParams: toScopeParams(datastoreScope) }),
  };
  try {
    const onTombstone = makeTombstoneCallback(guid, vaultId);
    const resolved = await collectionService.resolveCollection(vaultId, guid, scope, onTombstone);
    if (resolved.success) {
      const { authority, ...counts } = resolved.receipt;
      const collectionId = resolved.collection._id;
      publishResolvedEvent({ guid, collectionGuid: guid, collectionId, vaultId, actorId, ...counts });
    }
    return resolved;
  } catch (error) {
    invocation.logger.error("collection.resolve: unexpected error", { error });
    return refuse("resolve-failed");
  }
}
