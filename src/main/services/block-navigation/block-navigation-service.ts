/*
 * Answers questions about blocks by entering the vault and passing a named query to it, with the
 * reader's scope in the request. The public methods share one private step that opens the vault,
 * logs why it could not, and yields undefined in that case. Each method then supplies an empty
 * answer in the shape its callers expect. A failure of the query itself is not caught here and
 * reaches the caller.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ReadingScope } from "../reading-scope/reading-scope.ts";
import { type EnteredVault, enterVault } from "./enter-vault.ts";
import type { BlockContents } from "./queries/query-block-content.ts";
import type { BlockDetails } from "./queries/read-block-details.ts";
import {
  type BlockHierarchy,
  describeUnknownBlock,
  type HierarchyDirection,
} from "./queries/read-block-hierarchy.ts";
import type { FoundSurroundings } from "./queries/read-block-surroundings.ts";
import type { VaultActionParts } from "./vault-action-parts.ts";

/**
 * Wording for the log entries of #enter: subject is used when there is no active user,
 * vaultSubject when the vault can't be opened.
 */
interface Question {
  readonly subject: string;
  readonly vaultSubject?: string;
}

/**
 * Tells what a block is, what surrounds it and what it says. What the reader may not see is not there. Where there is no
 * vault to look into, the answers are empty; whether the caller may enter the vault is to be checked before.
 */
export class BlockNavigationService {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.block-navigation");
  readonly #parts: VaultActionParts;

  constructor(parts: VaultActionParts) {
    this.#parts = parts;
  }

  async getBlockDetails(
    blockIds: readonly number[],
    vaultId: string | undefined,
    reader: ReadingScope,
  ): Promise<BlockDetails> {
    const vault = await this.#enter(vaultId, { subject: "block details" });
    // Without a vault, each requested id is reported as not found, so the caller can still account
    // for the ids it sent.
    return vault ? vault.read("blockDetails", { blockIds, reader }) : { blocks: [], notFound: blockIds };
  }

  async getBlockHierarchy(
    blockId: number,
    direction: HierarchyDirection,
    maxDepth: number,
    vaultId: string | undefined,
    reader: ReadingScope,
  ): Promise<BlockHierarchy> {
    const vault = await this.#enter(vaultId, { subject: "block hierarchy" });
    return vault
      ? vault.read("blockHierarchy", { blockId, direction, maxDepth, reader })
      : describeUnknownBlock(blockId, "[No vault context available]");
  }

  async getBlockSurroundings(
    blockIds: readonly number[],
    depth: number,
    vaultId: string | undefined,
    reader: ReadingScope,
  ): Promise<FoundSurroundings> {
    const vault = await this.#enter(vaultId, { subject: "block details" });
    return vault ? vault.read("blockSurroundings", { blockIds, depth, reader }) : { found: [], failures: [] };
  }

  async getBlockContent(
    blockIds: readonly number[],
    vaultId: string | undefined,
    reader: ReadingScope,
  ): Promise<BlockContents> {
    const question = { subject: "getBlockContent", vaultSubject: "vault DB for getBlockContent" };
    // An empty list is answered without opening the vault, and so without logging an obstacle.
    const vault = blockIds.length > 0 ? await this.#enter(vaultId, question) : undefined;
    return vault ? vault.read("blockContents", { blockIds, reader }) : { rows: [], parseErrors: [] };
  }

  async #enter(
    vaultId: string | undefined,
    { subject, vaultSubject = "vault connection" }: Question,
  ): Promise<EnteredVault | undefined> {
    // No vault id is an ordinary case and is not logged, unlike the obstacles below.
    if (!vaultId) return undefined;
    const vault = await enterVault(vaultId, this.#parts);
    // enterVault reports obstacles as values instead of throwing; the "obstacle" key tells them
    // from an entered vault.
    if (!("obstacle" in vault)) return vault;
    const { obstacle, error } = vault;
    if (obstacle === "context-unavailable") {
      this.#logger.error(`No active user context for ${subject}`, { error });
    } else {
      this.#logger.error(`Failed to resolve ${vaultSubject}`, { vaultId, error });
    }
    return undefined;
  }
}
