/*
 * Defines the action that reads a document page by page, from a root block downwards. A request
 * goes through the access check, the entry into the vault and the query for the page, and what
 * comes back is turned into the output shape. Each of these steps can end the request early with
 * an empty page whose only limitation names the reason, so these failures reach the caller as an
 * answer and not as an exception. The log gets more detail than the caller.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { enterVault } from "../../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { type ReadingScope, readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { findRestOfDocument, projectGetDocument } from "../tool-results/project-get-document.ts";
import { type DocumentPage, DocumentPageSchema } from "./document-page-schema.ts";
import type { FoundDocumentPage, MissingDocument } from "./queries/read-document-page.ts";

const InputSchema = z.object({
  vaultId: z.string().min(1).describe("The vault of the document"),
  rootId: z
    .int()
    .positive()
    .describe("The id of the block with which the document begins, such as the documentId of a hit"),
  limit: z.int().min(1).max(200).default(50).describe("How many blocks to read at once"),
  offset: z.int().min(0).default(0).describe("How many blocks to pass over; take nextOffset to go on"),
  maxDepth: z.int().min(0).max(100).default(100).describe("How many levels below the root to read"),
  maxCharsPerBlock: z.int().min(1).max(10_000).default(2000).describe("Longer blocks are cut"),
});
/**
 * The type after parsing, so the defaults are filled in: limit, offset, maxDepth and
 * maxCharsPerBlock are numbers here even when the caller left them out.
 */
type Input = z.output<typeof InputSchema>;

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.get-document");

/** Lets an agent read a whole document, a page at a time. */
export function createGetDocumentAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "vault.getDocument",
    name: "Get Document",
    description:
      "Read a document in its order: the block with the given id and everything below it, a page at a time. Each block has a handle (B<id>) to refer to it",
    domain: "vault",
    vaultScoped: true,
    dataScope: { kind: "custom" },
    tags: ["vault", "document", "get", "read"],
    inputSchema: InputSchema,
    outputSchema: DocumentPageSchema,
    forModels: { project: projectGetDocument, readAs: "text", findRest: findRestOfDocument },
    execute: (input, invocation) => getDocument(input, invocation, parts),
  });
}

async function getDocument(
  { vaultId, rootId, ...range }: Input,
  invocation: ActionInvocationContext,
  parts: VaultActionParts,
): Promise<DocumentPage> {
  const { actorId } = invocation.ctx;
  const access = checkActionVaultAccess(vaultId, invocation);
  if (!access.allowed) {
    const { reason } = access;
    logger.warn("vault.getDocument: vault access denied", { vaultId, reason, actorId });
    return fail(rootId, "vault-access-denied");
  }
  // An obstacle comes back as a value, and its name is passed on unchanged as the limitation.
  const vault = await enterVault(vaultId, parts);
  if ("obstacle" in vault) {
    const { obstacle, error } = vault;
    if (obstacle === "context-unavailable") {
      logger.error("vault.getDocument: no active user context", { error });
    } else {
      logger.error("vault.getDocument: failed to resolve vault DB", { vaultId, error });
    }
    return fail(rootId, obstacle);
  }
  const reader = readingScopeOf(invocation, vaultId);
  // Declared outside the try, which guards the query alone. Errors in the code below it aren't
  // reported as "query-error".
  let page: FoundDocumentPage | MissingDocument;
  try {
    page = await vault.read("documentPage", { rootId, reader, ...range });
  } catch (error) {
    logger.error("vault.getDocument: descendant query failed", { vaultId, rootId, error: messageOf(error) });
    return fail(rootId, "query-error");
  }
  if ("missing" in page) {
    // The log records that the document is closed to this reader, while the answer may only say
    // that nothing was found.
    if (page.missing === "closed") {
      logger.warn("vault.getDocument: datastore-scope disjoint", { vaultId, rootId, actorId });
    }
    return fail(rootId, explainAbsence(page, reader));
  }
  const { blocks, totalCount, hasMore, nextOffset } = page;
  // Cut blocks stay in the page and are also named in the limitations: if block 7 is cut, the
  // caller finds "block-truncated:7". Only blocks of this page count.
  const cut = blocks.filter(({ truncated }) => truncated);
  return {
    rootId,
    blocks: [...blocks],
    totalCount,
    hasMore,
    nextOffset,
    limitations: cut.map(({ id }) => `block-truncated:${id}`),
  };
}

/** Only the user may know that there is something that can't be read. */
function explainAbsence({ missing }: MissingDocument, { datastoreIds, isForAi }: ReadingScope): string {
  // A reader bound to certain datastores gets one answer for every kind of absence, so it can't
  // tell a closed document from one that doesn't exist. Others get "root-not-found" for a closed
  // document too.
  if (datastoreIds) return "document-unavailable";
  return missing === "deleting" && !isForAi ? "document-deleting" : "root-not-found";
}

/**
 * With hasMore false and nextOffset null, a caller that pages through a document stops here.
 */
function fail(rootId: number, reason: string): DocumentPage {
  return { rootId, blocks: [], totalCount: 0, hasMore: false, nextOffset: null, limitations: [reason] };
}
