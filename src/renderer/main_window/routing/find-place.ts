/*
 * Finds the address of the screen for a parsed resource URI by handing it to the finder for its
 * type. Each finder looks the resource up in the given vault, by row id where the identifier is
 * "primary" or by its other id, and builds the address from what it found. A type without a finder
 * and a resource that isn't found both give undefined, while a failed request rejects.
 */
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { BlockStackIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { ContextPackageListing } from "../../../../shared/context-packages/package-results.ts";
import type { ListProjectsRequest } from "../../../../shared/projects/project-requests.ts";
import type { ParsedResourceUri, ResourceType } from "../../../../shared/resource-uri.ts";
import { ask } from "../bridge/ask.ts";
import { readManifest } from "../packages/package-tasks.ts";
import { askForPackages, MOST_LISTED } from "../packages/packages.ts";
import { findFirst } from "../queries/find-first.ts";
import { placeOfBlock, placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "./route.ts";

type FindPlace = (resource: ParsedResourceUri, vaultId: string) => Promise<string | undefined>;

/** The address of the screen that shows a resource of the vault. Undefined where the vault doesn't hold it. */
export const findPlace: FindPlace = async (resource, vaultId) => FINDERS[resource.type]?.(resource, vaultId);

/**
 * Row ids go through a filtered query, other ids through the request for blocks by their ids. An
 * empty answer leaves data[0] undefined, which is passed on.
 */
const findBlock: FindPlace = async ({ id, identifier }, database) => {
  if (identifier === "primary") {
    const block = await findFirst(database, "blocks", [hasRowId(id)]);
    return block && placeOfBlock(block);
  }
  const { data } = await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, { database, ids: [String(id)] });
  return data[0] && placeOfBlock(data[0]);
};

const findDatastore: FindPlace = async ({ id, identifier }, database) => {
  // The filter alone differs: both kinds of id run through the same query, and the address is
  // built from the row's own _id.
  const filter = identifier === "primary" ? hasRowId(id) : { field: "guid", operator: "eq", value: id };
  const datastore = await findFirst(database, "datastores", [filter]);
  return datastore && placeOfDatastore(datastore._id);
};

/**
 * Reads the whole list and searches it here. Status "all" keeps a collection from being missed
 * because of its status.
 */
const findCollection: FindPlace = async (resource, vaultId) => {
  const { collections } = await ask(CollectionIpcChannel.LIST, { vaultId, status: "all" });
  const found = collections.find((each) => isNamedBy(each, resource));
  return found && hrefTo(`/collections/${found._id}`);
};

const findProject: FindPlace = async (resource, vaultId) => {
  const request: ListProjectsRequest = { vaultId, status: "all" };
  const { projects } = await ask(ProjectIpcChannel.LIST, request);
  const found = projects.find((each) => isNamedBy(each, resource));
  return found && hrefTo(`/projects/${found._id}`);
};

/**
 * Searches the listing of at most MOST_LISTED packages, so one beyond that counts as not found.
 * Packages are matched by packageId, but their address uses jobId.
 */
const findPackage: FindPlace = async ({ id, contextPackagePart: part }, vaultId) => {
  const request = { vaultId, limit: MOST_LISTED };
  const { packages } = await askForPackages<ContextPackageListing>("list", request);
  const found = packages.find(({ packageId }) => packageId === id);
  if (!found) return undefined;
  // The manifest is read just where the URI names a chunk; otherwise an empty list saves the
  // request.
  const { chunks } = part?.kind === "chunk" ? await readManifest(found) : { chunks: [] };
  const index = chunks.findIndex(({ chunkId }) => part?.kind === "chunk" && chunkId === part.chunkId);
  // Parts count from 1, so the chunk at index 2 becomes part 3. The first chunk and an unknown one
  // both lead to the package without a part.
  return hrefTo(`/packages/${found.jobId}`, { part: index > 0 ? index + 1 : undefined });
};

/**
 * Partial, so a resource type can be missing here; findPlace then answers undefined.
 */
const FINDERS: Readonly<Partial<Record<ResourceType, FindPlace>>> = {
  block: findBlock,
  datastore: findDatastore,
  collection: findCollection,
  project: findProject,
  "context-package": findPackage,
};

/**
 * Row ids are numbers, while a URI can carry its id as a string, hence the conversion.
 */
const hasRowId = (id: string | number) => ({ field: "_id", operator: "eq", value: Number(id) }) as const;

/**
 * Compares strictly and converts nothing, unlike hasRowId: the number 5 matches _id 5, the string
 * "5" does not.
 */
function isNamedBy(row: { readonly _id: number; readonly guid: string }, resource: ParsedResourceUri) {
  return (resource.identifier === "primary" ? row._id : row.guid) === resource.id;
}
