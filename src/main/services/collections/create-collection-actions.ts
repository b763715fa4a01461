/*
 * Defines the actions on collections and wraps them in one common way of being carried out. Each
 * entry gives a run, which mostly hands the request to the collection service, and a refuse, which
 * shapes the answer when nothing can be done. collectionAction turns the pair into an execute that
 * checks access to the vault, logs, runs, and turns returned refusals and thrown errors into that
 * answer. Presets spread into the entries decide on which surfaces they appear and how much
 * approval they need. Resolving by guid has a function of its own, because it also settles the
 * reading scope and tells of the outcome.
 */
import { type ZodType, z } from "zod";
import { MCP_READ_PRESET } from "../../../../shared/actions/capability-presets.ts";
import {
  CollectionBlockRequestSchema,
  CollectionProjectRequestSchema,
  CreateCollectionRequestSchema,
  ListCollectionsRequestSchema,
  OfCollectionSchema,
  ReorderCollectionRequestSchema,
  SaveCollectionRequestSchema,
} from "../../../../shared/collections/collection-requests.ts";
import {
  ChangedCollectionSchema,
  CollectionListingSchema,
  CollectionOutcomeSchema,
  CollectionStatusChangeSchema,
  CreatedCollectionSchema,
  LinkedProjectsSchema,
  ReadCollectionSchema,
  SavedCollectionSchema,
} from "../../../../shared/collections/collection-results.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import { sanitizeErrorText } from "../../libs/sanitize-error-text.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { toScopeParams } from "../agent/memory/scope/scope-params.ts";
import { readingScopeOf } from "../vault-query/visible-datastores.ts";
import type { CollectionService, ResolvedCollection } from "./collection-service.ts";
import { type CollectionResolveReceipt, GovernedCollectionSchema } from "./resolution/governed-collection.ts";
import type { VanishedItem } from "./resolution/mark-vanished-items.ts";

/** What a read of a collection's blocks came to. */
export interface CollectionResolved
  extends Pick<
    CollectionResolveReceipt,
    "liveRequested" | "projected" | "tombstoned" | "omitted" | "counts"
  > {
  /**
   * Holds the same value as collectionGuid, since resolve fills both from the requested guid.
   */
  readonly guid: string;
  readonly collectionGuid: string;
  readonly collectionId: number;
  readonly vaultId: string;
  readonly actorId: string;
}

export interface CollectionActionParts {
  readonly collectionService: CollectionService;
  /**
   * Called after a successful resolve only; refusals and errors publish nothing through it.
   */
  readonly publishResolvedEvent: (event: CollectionResolved) => void;
  /**
   * Called once per resolve, before the service reads. The function it returns goes to the
   * service, to be given the items found vanished.
   */
  readonly makeTombstoneCallback: (collectionGuid: string, vaultId: string) => (item: VanishedItem) => void;
}

/**
 * The least that an input must have, as collectionAction checks access by this id before anything
 * runs.
 */
interface InVault {
  readonly vaultId: string;
}

type Refusal = { readonly success: false; readonly error: string };

/**
 * What an entry writes down itself. The domain and vaultScoped are left out because
 * collectionAction sets them, execute because it is built from run and refuse, and description is
 * declared again here as required. NoInfer keeps run and refuse from deciding Output, so a result
 * that does not fit the rest of the definition is a type error.
 */
interface CollectionAction<Input extends InVault, Output>
  extends Omit<ActionDefinition<Input, Output>, "description" | "domain" | "execute" | "vaultScoped"> {
  readonly description: string;
  /**
   * May throw or return a refusal. collectionAction brings both to the shape that refuse gives.
   */
  run(input: Input, invocation: ActionInvocationContext): Promise<NoInfer<Output>>;
  /** What the caller gets where nothing can be done. */
  refuse(error: string): NoInfer<Output>;
}

/**
 * Spread first in the presets and the presets first in the entries, because the later of two equal
 * keys wins.
 */
const COMMON = { tier: ["free"], trustLevel: "sandboxed" } as const;
/** For the window alone. */
const CHANGE = { ...COMMON, surfaces: ["in-app"], agentExposable: false, sideEffectClass: "write" } as const;
/**
 * Keeps the surfaces of CHANGE and its ban on exposure to agents, and replaces only the side
 * effect class. The approval demanded of agents comes on top.
 */
const DESTRUCTION = { ...CHANGE, sideEffectClass: "destructive", hitl: { agent: "required" } } as const;
// They keep to the datastores of their callers themselves, or tell nothing of what these hold.
const READ = { ...COMMON, ...MCP_READ_PRESET, dataScope: { kind: "custom" } } as const;

const OfGuidSchema = z.object({ vaultId: z.string().min(1), guid: z.string().min(1) });
/**
 * The cast means the compiler does not compare this schema with ResolvedCollection in full.
 * Whoever changes one has to change the other by hand.
 */
const ResolvedCollectionSchema = z.discriminatedUnion("success", [
  GovernedCollectionSchema.extend({ success: z.literal(true) }),
  z.object({ success: z.literal(false), error: z.string() }),
]) as ZodType<ResolvedCollection>;

/**
 * Fits the outputs that carry a success flag. The two listings that answer with a bare array bring
 * their own refuse.
 */
const refuse = (error: string): Refusal => ({ success: false, error });

/** What can be done with collections. Agents and AI programs outside only read them. */
export function createCollectionActions({
  collectionService: service,
  publishResolvedEvent,
  makeTombstoneCallback,
}: CollectionActionParts): ActionDefinition[] {
  return [
    collectionAction({
      ...CHANGE,
      id: "collection.create",
      name: "Create Collection",
      description: "Create an empty collection",
      inputSchema: CreateCollectionRequestSchema,
      outputSchema: CreatedCollectionSchema,
      tags: ["collection", "create", "write"],
      idempotent: false,
      // The actor is set after the spread, so it comes from the invocation even if the request had
      // a field of that name. The vaultId is split off because the service takes it separately.
      run: ({ vaultId, ...request }, { ctx }) =>
        service.createCollection(vaultId, { ...request, createdByActor: ctx.actorId }),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.addBlock",
      name: "Add Block to Collection",
      description: "Put a block at the end of a collection",
      inputSchema: CollectionBlockRequestSchema,
      outputSchema: ChangedCollectionSchema,
      tags: ["collection", "block", "add", "write"],
      idempotent: true,
      run: ({ vaultId, collectionId, blockSourceUid }, { ctx }) =>
        service.addBlock(vaultId, collectionId, blockSourceUid, ctx.actorId),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.removeBlock",
      name: "Remove Block from Collection",
      description: "Take a block out of a collection. It stays in the vault",
      inputSchema: CollectionBlockRequestSchema,
      outputSchema: ChangedCollectionSchema,
      tags: ["collection", "block", "remove", "write"],
      idempotent: true,
      run: ({ vaultId, collectionId, blockSourceUid }) =>
        service.removeBlock(vaultId, collectionId, blockSourceUid),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.reorder",
      name: "Reorder Collection Items",
      description: "Move one item of a collection to another place",
      inputSchema: ReorderCollectionRequestSchema,
      outputSchema: ChangedCollectionSchema,
      tags: ["collection", "reorder", "write"],
      idempotent: false,
      // Works by position, so a repeat moves another item and the action is not idempotent. With
      // a, b, c, moving 0 to 2 gives b, c, a, and the same request again gives c, a, b.
      run: ({ vaultId, collectionId, fromPosition, toPosition }) =>
        service.reorder(vaultId, collectionId, fromPosition, toPosition),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.save",
      name: "Save Collection",
      description: "Replace all that a collection holds",
      inputSchema: SaveCollectionRequestSchema,
      outputSchema: SavedCollectionSchema,
      tags: ["collection", "save", "write"],
      idempotent: true,
      // Takes the complete list: a block left out of orderedBlockUids leaves the collection.
      // Sending the same list twice ends in the same content, unlike a reorder.
      run: ({ vaultId, collectionId, orderedBlockUids }, { ctx }) =>
        service.saveCollection(vaultId, collectionId, orderedBlockUids, ctx.actorId),
      refuse,
    }),
    collectionAction({
      ...READ,
      id: "collection.list",
      name: "List Collections",
      description: "List the collections of a vault with how much they hold, the last changed first",
      inputSchema: ListCollectionsRequestSchema,
      outputSchema: CollectionListingSchema,
      tags: ["collection", "list", "read"],
      run: ({ vaultId, ...request }) => service.listCollections(vaultId, request),
      // Drops the error, as this answer has no place for it. A refused caller sees the same as for
      // a vault without collections, and only the log tells the two apart.
      refuse: () => ({ collections: [] }),
    }),
    collectionAction({
      ...READ,
      id: "collection.read",
      name: "Read Collection",
      description:
        "Get a collection and the ids of its items in their order, without their text. Use collection.resolve for that",
      inputSchema: OfCollectionSchema,
      outputSchema: ReadCollectionSchema,
      tags: ["collection", "read"],
      run: ({ vaultId, collectionId }) => service.readCollection(vaultId, collectionId),
      refuse,
    }),
    collectionAction({
      ...READ,
      id: "collection.resolve",
      name: "Resolve Collection",
      description:
        "Get the texts of a collection's items in their order, as far as the caller may read them. \
The collection is named by its guid, which collection.list tells",
      inputSchema: OfGuidSchema,
      outputSchema: ResolvedCollectionSchema,
      tags: ["collection", "read", "resolve"],
      run: resolve,
      refuse,
    }),
    collectionAction({
      ...DESTRUCTION,
      id: "collection.archive",
      name: "Archive Collection",
      description: "Put a collection away",
      inputSchema: OfCollectionSchema,
      outputSchema: CollectionStatusChangeSchema,
      tags: ["collection", "archive", "destructive"],
      idempotent: true,
      run: ({ vaultId, collectionId }) => service.archiveCollection(vaultId, collectionId),
      refuse,
    }),
    collectionAction({
      ...DESTRUCTION,
      id: "collection.delete",
      name: "Delete Collection",
      description: "Delete a collection for good. Its blocks stay in the vault",
      inputSchema: OfCollectionSchema,
      outputSchema: ChangedCollectionSchema,
      tags: ["collection", "delete", "destructive", "irreversible"],
      idempotent: false,
      requiresApproval: true,
      // Unlike archiving, this also sets requiresApproval, in addition to the approval of agents
      // that DESTRUCTION brings.
      run: ({ vaultId, collectionId }) => service.deleteCollection(vaultId, collectionId),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.linkProject",
      name: "Link Collection to Project",
      description: "Have a project show a collection",
      inputSchema: CollectionProjectRequestSchema,
      outputSchema: CollectionOutcomeSchema,
      tags: ["collection", "project", "link", "write"],
      idempotent: true,
      run: ({ vaultId, collectionId, projectId }) => service.linkProject(vaultId, collectionId, projectId),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.unlinkProject",
      name: "Unlink Collection from Project",
      description: "Have a project no longer show a collection",
      inputSchema: CollectionProjectRequestSchema,
      outputSchema: CollectionOutcomeSchema,
      tags: ["collection", "project", "unlink", "write"],
      idempotent: true,
      run: ({ vaultId, collectionId, projectId }) => service.unlinkProject(vaultId, collectionId, projectId),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      ...{ sideEffectClass: "read", dataScope: { kind: "custom" } },
      id: "collection.listProjectsForCollection",
      name: "List Projects For Collection",
      description: "List the projects that show a collection, the last linked first",
      inputSchema: OfCollectionSchema,
      outputSchema: LinkedProjectsSchema,
      tags: ["collection", "project", "list", "read"],
      idempotent: true,
      // Starts from CHANGE and not from READ, so it stays in the window although it only reads.
      // The second spread corrects the side effect class and the data scope, and has to follow the
      // first for that.
      run: ({ vaultId, collectionId }) => service.listProjectsForCollection(vaultId, collectionId),
      refuse: () => ({ projects: [] }),
    }),
  ];

  // Stands after the return but is hoisted, so the entry above can name it. It uses the service
  // and both callbacks from the enclosing call.
  async function resolve(
    { vaultId, guid }: z.infer<typeof OfGuidSchema>,
    invocation: ActionInvocationContext,
  ): Promise<ResolvedCollection> {
    const { actorId, type: actorType, capabilities } = invocation.ctx;
    const { datastoreScope } = capabilities.data;
    // A user may resolve without a datastore scope. An agent or other actor without one is refused
    // before the service is asked, because a missing scope would otherwise look the same as having
    // no limit to pass on.
    if (actorType !== "user" && !datastoreScope) {
      const message = "collection.resolve: scope-required — non-user actor resolved with no datastoreScope";
      invocation.logger.warn(message, { vaultId, guid, actorId, actorType });
      return refuse("scope-required");
    }
    // Spreading undefined adds nothing, so without a datastore scope both keys are absent, not set
    // to undefined. The params are derived from the scope and must appear together with it.
    const scope = {
      reader: readingScopeOf(invocation, vaultId),
      ...(datastoreScope && { datastoreScope, effectiveScopeParams: toScopeParams(datastoreScope) }),
    };
    try {
      const onTombstone = makeTombstoneCallback(guid, vaultId);
      const resolved = await service.resolveCollection(vaultId, guid, scope, onTombstone);
      if (resolved.success) {
        // Takes authority out, so that the spread into the event below carries the rest of the
        // receipt without it.
        const { authority, ...counts } = resolved.receipt;
        const collectionId = resolved.collection._id;
        publishResolvedEvent({ guid, collectionGuid: guid, collectionId, vaultId, actorId, ...counts });
      }
      // A refusal by the service also passes through here, unchanged and without an event.
      // collectionAction then shapes it for the caller.
      return resolved;
    } catch (error) {
      invocation.logger.error("collection.resolve: unexpected error", { error });
      // Gives a fixed code in place of the error's own message, which goes to the log. As nothing
      // is thrown further, the catch in collectionAction does not see this error.
      return refuse("resolve-failed");
    }
  }
}

/** Keeps callers to their vaults, and programs outside from reading what errors tell of this computer. */
function collectionAction<Input extends InVault, Output>({
  run,
  refuse: refuseWith,
  ...definition
}: CollectionAction<Input, Output>): ActionDefinition {
  const { id } = definition;
  // The definition is spread first, so domain, vaultScoped and execute hold for every entry
  // whatever it brings along.
  const action: ActionDefinition<Input, Output> = {
    ...definition,
    domain: "collection",
    vaultScoped: true,
    execute: async (input, invocation) => {
      const { logger, surface } = invocation;
      const { actorId } = invocation.ctx;
      const { vaultId } = input;
      // Any surface but these two counts as outside, so a newly added one gets cleaned texts until
      // it is named here.
      const isOutside = surface !== "in-app" && surface !== "internal";
      // Every refusal in execute has to go through this function. Calling refuseWith directly
      // would hand outside callers the raw text.
      const refuseFor = (error: string) => refuseWith(isOutside ? sanitizeErrorText(error) : error);
      // Comes before the info log and before run, so a denied call leaves only the warning and
      // never reaches the service.
      const access = checkActionVaultAccess(toVaultId(vaultId), invocation);
      if (!access.allowed) {
        logger.warn(`${id}: vault access denied`, { vaultId, reason: access.reason, actorId });
        return refuseFor("vault-access-denied");
      }
      logger.info(id, { ...pickLoggedFields(input), actorId });
      try {
        const output = await run(input, invocation);
        // Refusals that run returns are rebuilt from their error text alone, so that they get the
        // same cleaning as thrown ones. Other fields on such a refusal would be lost.
        return isRefusal(output) ? refuseFor(output.error) : output;
      } catch (error) {
        logger.error(`${id}: unexpected error`, { error });
        // An error thrown by run becomes an ordinary answer, so callers must look at the output
        // and not wait for a rejection.
        return refuseFor(messageOf(error));
      }
    },
  };
  // Drops the specific input and output types, so that entries of different shapes fit into one
  // array.
  return action as ActionDefinition;
}

/** All but texts that people wrote and long lists. */
function pickLoggedFields(input: InVault): Record<string, unknown> {
  // Keeps the vaultId and numbers. From vaultId "v1", collectionId 3 and name "Trip", the first
  // two remain. A guid is a string and is left out as well, so a new text field stays out of the
  // log unless it is named here.
  return Object.fromEntries(
    Object.entries(input).filter(([key, value]) => key === "vaultId" || typeof value === "number"),
  );
}

function isRefusal(output: unknown): output is Refusal {
  // Compares with false exactly. A listing such as { collections: [] } has no success field, reads
  // as undefined and passes as a normal result. The output has to be an object, since reading the
  // field of null or undefined would throw.
  return (output as { readonly success?: boolean }).success === false;
}
