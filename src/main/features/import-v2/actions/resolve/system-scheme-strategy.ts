/*
 * Gives out files at their original place on the disk, as bytes or as a path. Both public methods
 * start with the same precheck, which returns either a refusal or a checked target with a
 * normalised path. Grants, and refusals that come after the scope check, go to the receipt store
 * before the caller hears of them; a store that fails stops an agent but not a user. Only agents
 * have the content compared with its expected digest, and changed content is still delivered, with
 * a warning.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { PathBlacklist } from "../../../../filesystem/guards/path-blacklist.ts";
import { SymlinkValidator } from "../../../../filesystem/guards/symlink-validator.ts";
import { SecurityError } from "../../../../filesystem/paths/security-error.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { SystemLocation } from "./located-target.ts";
import { isNativeShape, normalizeResolvePath, shapeOfPath } from "./path-shape.ts";
import { type FileReader, readWholeFile } from "./read-whole-file.ts";
import {
  type ResolvedBytes,
  type ResolvedPath,
  type ResolveRefusal,
  type ResolveRefusalReason,
  type ResolveRequest,
  type ResolveWarning,
  refused,
} from "./resolve-result.ts";
import { ResourceTooLargeError } from "./resource-too-large-error.ts";
import type { ScopeComplianceGate } from "./scope-compliance-gate.ts";
import { HASH_PREFIX_LENGTH, sha256Hex } from "./sha256-hex.ts";
import {
  buildResolveReceipt,
  DISCARDED_RECEIPTS,
  persistResolveReceipt,
  type ResolveAuditReceiptStore,
  type ResolveReceipt,
} from "./strategy-receipts.ts";

export interface SystemSchemeAdapters {
  readonly scopeGate: Pick<ScopeComplianceGate, "check">;
  readonly readFile?: FileReader;
  readonly receipts?: ResolveAuditReceiptStore;
  readonly receiptTimeoutMs?: number;
  readonly platform?: NodeJS.Platform;
  readonly clock?: () => number;
}

/**
 * Has no kind, which is how callers tell it from a refusal. It also serves to record refusals, so
 * holding one inside the precheck doesn't mean that access was granted.
 */
interface Checked {
  readonly location: SystemLocation;
  readonly request: ResolveRequest;
  readonly targetPath: string;
}

/**
 * Applies to each receipt on its own.
 */
const DEFAULT_RECEIPT_TIMEOUT_MS = 5_000;

/** Hands out files that an import has left in their place, as long as they lie in what was imported. */
export class SystemSchemeStrategy {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");
  readonly #adapters: Required<SystemSchemeAdapters>;

  constructor(adapters: SystemSchemeAdapters) {
    // The given adapters are spread last, so a key that is present wins even if its value is
    // undefined. Leave out a key to keep its default.
    this.#adapters = {
      readFile: readWholeFile,
      receipts: DISCARDED_RECEIPTS,
      receiptTimeoutMs: DEFAULT_RECEIPT_TIMEOUT_MS,
      platform: process.platform,
      clock: Date.now,
      ...adapters,
    };
  }

  async resolve(
    location: SystemLocation,
    ctx: ExecutionContext,
    request: ResolveRequest,
  ): Promise<ResolvedBytes | ResolveRefusal> {
    const checked = await this.#resolveSystemPrecheck(location, ctx, request);
    if ("kind" in checked) return this.#reportRefusal("system strategy refused", checked, location, request);
    const { targetPath } = checked;
    let bytes: Uint8Array;
    try {
      bytes = await this.#adapters.readFile(targetPath);
    } catch (error) {
      // Size is no sign of a missing file, so this error goes on to the caller as it is, without a
      // receipt. Other read errors become a refusal with the error's own message, if it has one.
      if (error instanceof ResourceTooLargeError) throw error;
      const message = messageOf(error) || `File ${targetPath} could not be read.`;
      const refusal = await this.#refuseWithReceipt(checked, "FILE_NO_LONGER_EXISTS", message);
      return this.#reportRefusal("system strategy refused", refusal, location, request);
    }

    const isForAgent = request.actor === "agent";
    const sha256 = isForAgent ? await sha256Hex(bytes) : "";
    // A user gets no warnings, so staleContent is false for them even if the file has changed.
    const warnings = isForAgent ? compareContent(sha256, location.expectedSha256) : [];
    const contentHashPrefix = sha256.slice(0, HASH_PREFIX_LENGTH);
    const staleContent = warnings.includes("STALE_CONTENT");
    const byteCount = bytes.byteLength;
    const outcome = { byteCount, contentHashPrefix, staleContent };
    // Must be awaited before the return: if an agent's receipt can't be stored, this throws and
    // the bytes never leave the method.
    await this.#persist(checked, outcome, "resolve.receipt_persist_failed");
    const { datastoreId } = location;
    const { actor } = request;
    this.#logger.debug("system strategy resolved", { datastoreId, targetPath, actor, byteCount });
    const receipt = { targetPath, staleContent };
    return { kind: "ok", source: "filesystem", bytes, contentHashPrefix, warnings, receipt };
  }

  /** Neither reads the file nor looks whether it is still there. */
  async resolvePath(
    location: SystemLocation,
    ctx: ExecutionContext,
    request: ResolveRequest,
  ): Promise<ResolvedPath | ResolveRefusal> {
    const checked = await this.#resolveSystemPrecheck(location, ctx, request);
    if ("kind" in checked) {
      return this.#reportRefusal("system strategy resolvePath refused", checked, location, request);
    }
    const { targetPath } = checked;
    // The outcome names no byteCount, so the receipt keeps its initial 0, as nothing was read.
    await this.#persist(checked, { staleContent: false }, "resolve.path_receipt_persist_failed");
    const { datastoreId, isDirectory } = location;
    const { actor } = request;
    this.#logger.debug("system strategy resolvePath resolved", {
      datastoreId,
      targetPath,
      actor,
      isDirectory,
    });
    const receipt = { targetPath, staleContent: false };
    return { kind: "ok", source: "filesystem", absolutePath: targetPath, isDirectory, receipt };
  }

  /**
   * Checks in a fixed order: scope, deletion, shape, root, blacklist, links. The first failure
   * decides the reason. Later checks build on earlier ones, as comparing with the root makes sense
   * only for absolute paths of one shape.
   */
  async #resolveSystemPrecheck(
    location: SystemLocation,
    ctx: ExecutionContext,
    request: ResolveRequest,
  ): Promise<Checked | ResolveRefusal> {
    const { datastoreId } = location;
    const question = { ...request, toolId: "filesystem.resolve", datastore: location };
    const { allowed, reason } = await this.#adapters.scopeGate.check(question, ctx);
    // This refusal returns without a receipt; the ones below store theirs through refuse.
    if (!allowed) {
      return refused("OUT_OF_SCOPE", reason ?? `Datastore ${datastoreId} is not in the current scope.`);
    }

    const { platform } = this.#adapters;
    // Both paths get the same normalisation, because the root check compares them as plain text.
    const targetPath = normalizeResolvePath(location.absolutePath, platform);
    const root = normalizeResolvePath(location.datastoreRoot, platform);
    const checked = { location, request, targetPath };
    const refuse = (code: ResolveRefusalReason, message: string) =>
      this.#refuseWithReceipt(checked, code, message);
    if (location.deletionInProgress) {
      const message = `Datastore ${datastoreId} is being deleted; filesystem resolves are paused.`;
      return refuse("DATASTORE_DELETION_IN_PROGRESS", message);
    }
    const misshapen = checkPathShape(targetPath, root, platform);
    if (misshapen) return refuse("OUT_OF_SCOPE", misshapen);
    if (targetPath !== root && !targetPath.startsWith(root.endsWith("/") ? root : `${root}/`)) {
      return refuse("OUT_OF_SCOPE", `Path ${targetPath} is outside datastore root ${root}.`);
    }
    if (isBlacklisted(targetPath)) {
      return refuse("BLACKLISTED_PATH", `Path ${targetPath} is on the mandatory blacklist.`);
    }
    // Comparing text can't show where a symbolic link leads, so this check is needed on top of the
    // root check.
    if (await leavesRootThroughLink(targetPath, root)) {
      return refuse("SYMLINK_OUT_OF_SCOPE", "SYMLINK_OUT_OF_SCOPE");
    }
    return checked;
  }

  /**
   * Stores the receipt before it builds the refusal, so an agent whose refusal can't be recorded
   * gets an error instead.
   */
  async #refuseWithReceipt(
    checked: Checked,
    reason: ResolveRefusalReason,
    message: string,
  ): Promise<ResolveRefusal> {
    await this.#persist(checked, { refusalReason: reason }, "resolve.refusal_receipt_persist_failed");
    return refused(reason, message);
  }

  async #persist(
    { location, request, targetPath }: Checked,
    outcome: Partial<ResolveReceipt>,
    failure: string,
  ): Promise<void> {
    const { receipts: store, receiptTimeoutMs: timeoutMs, clock } = this.#adapters;
    const { refusalReason: reason } = outcome;
    const { uri: blockId, datastoreId } = location;
    // The outcome overrides the defaults of the receipt: with only a refusalReason, byteCount
    // stays 0, and without one, refusalReason stays null, which marks a grant.
    await persistResolveReceipt(
      buildResolveReceipt(location, request, { targetPath, ts: clock(), ...outcome }),
      {
        store,
        timeoutMs,
        logger: this.#logger,
        failure,
        details: reason ? { reason } : { blockId, datastoreId },
      },
    );
  }

  #reportRefusal(
    event: string,
    refusal: ResolveRefusal,
    { datastoreId }: SystemLocation,
    { actor }: ResolveRequest,
  ): ResolveRefusal {
    this.#logger.debug(event, { datastoreId, reason: refusal.reason, actor });
    return refusal;
  }
}

/**
 * Returns the message for a refusal, or undefined if the path fits. Relative paths are sorted out
 * first, then shapes that differ, and last a common shape that is foreign to the platform.
 */
function checkPathShape(path: string, root: string, platform: NodeJS.Platform): string | undefined {
  const shape = shapeOfPath(path);
  const rootShape = shapeOfPath(root);
  if (shape === "relative" || rootShape === "relative") {
    return `Path ${path} and datastore root ${root} must both be absolute.`;
  }
  if (shape !== rootShape) return `Path ${path} does not use the same path shape as datastore root ${root}.`;
  if (isNativeShape(shape, platform)) return undefined;
  return platform === "win32"
    ? `POSIX path ${path} is not readable on Windows.`
    : `Windows path ${path} is not readable on ${platform}.`;
}

/** What the application may never change, it doesn't hand out either: the system's own files and credentials. */
function isBlacklisted(path: string): boolean {
  try {
    PathBlacklist.validate(path, "write");
    return false;
  } catch (error) {
    // Only a SecurityError means yes. Other errors go on, so that a check which broke down is not
    // taken for a pass.
    if (error instanceof SecurityError) return true;
    throw error;
  }
}

async function leavesRootThroughLink(path: string, root: string): Promise<boolean> {
  try {
    await SymlinkValidator.validatePathComponents(path, root);
    return false;
  } catch (error) {
    if (error instanceof SecurityError) return true;
    throw error;
  }
}

/**
 * Without an expected digest the content can't be judged, which gets a warning of its own and
 * doesn't count as stale. Lower case is needed because the computed hex has no capitals.
 */
function compareContent(sha256: string, expectedSha256: string | undefined): readonly ResolveWarning[] {
  if (expectedSha256 === undefined) return ["HASH_NOT_AVAILABLE"];
  return sha256 === expectedSha256.toLowerCase() ? [] : ["STALE_CONTENT"];
}
