import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import {
  AddBlockRequestSchema,
  CollectionBlockRequestSchema,
  CollectionProjectRequestSchema,
  CreateCollectionRequestSchema,
  ListCollectionsRequestSchema,
  OfCollectionSchema,
  ReorderCollectionRequestSchema,
  SaveCollectionRequestSchema,
} from "../../../../../shared/collections/collection-requests.ts";
import {
  ChangedCollectionSchema,
  CollectionListingSchema,
  CollectionOutcomeSchema,
  CollectionStatusChangeSchema,
  CreatedCollectionSchema,
  LinkedProjectsSchema,
  ReadCollectionSchema,
  SavedCollectionSchema,
} from "../../../../../shared/collections/collection-results.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { collectionAction, refuse } from "./collection-action.ts";
import { createResolveAction, type ResolveActionParts } from "./create-resolve-action.ts";

/** For the window alone. */
const CHANGE = { ...MCP_WRITE_PRESET, surfaces: ["in-app"], agentExposable: false } as const;
const DESTRUCTION = { ...CHANGE, sideEffectClass: "destructive", hitl: { agent: "required" } } as const;
// They tell nothing of what datastores hold.
const READ = { ...MCP_READ_PRESET, dataScope: { kind: "custom" } } as const;

/** What can be done with collections. Agents and AI programs outside only read them. */
export function createCollectionActions(parts: ResolveActionParts): ActionDefinition[] {
  const { collectionService: service } = parts;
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
      run: ({ vaultId, ...request }, { ctx }) =>
        service.createCollection(vaultId, { ...request, createdByActor: ctx.actorId }),
      refuse,
    }),
    collectionAction({
      ...CHANGE,
      id: "collection.addBlock",
      name: "Add Block to Collection",
      description: "Put a block at the end of a collection",
      inputSchema: AddBlockRequestSchema,
      outputSchema: ChangedCollectionSchema,
      tags: ["collection", "block", "add", "write"],
      idempotent: true,
      run: ({ vaultId, collectionId, ...block }, { ctx }) =>
        service.addBlock(vaultId, collectionId, block, ctx.actorId),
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
      run: ({ vaultId, collectionId, orderedBlockUids }, { ctx }) =>
        service.saveCollection(vaultId, collectionId, orderedBlockUids, ctx.actorId),
      refuse,
    }),
    collectionAction({
      ...READ,
      id: "collection.list",
      name: "List Collections",
      description: "List the collections of a vault with how much they hold, the last changed first",
      isQuery: true,
      inputSchema: ListCollectionsRequestSchema,
      outputSchema: CollectionListingSchema,
      tags: ["collection", "list", "read"],
      run: ({ vaultId, ...request }) => service.listCollections(vaultId, request),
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
      run: ({ vaultId, collectionId }, invocation) =>
        service.readCollection(vaultId, collectionId, readingScopeOf(invocation, vaultId)),
      refuse,
    }),
    createResolveAction(parts),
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
      sideEffectClass: "read",
      dataScope: { kind: "custom" },
      id: "collection.listProjectsForCollection",
      name: "List Projects For Collection",
      description: "List the projects that show a collection, the last linked first",
      inputSchema: OfCollectionSchema,
      outputSchema: LinkedProjectsSchema,
      tags: ["collection", "project", "list", "read"],
      idempotent: true,
      run: ({ vaultId, collectionId }) => service.listProjectsForCollection(vaultId, collectionId),
      refuse: () => ({ projects: [] }),
    }),
  ];
}
