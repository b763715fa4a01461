import { mkdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type {
  MissingBundleFile,
  SupportBundleResult,
  SupportBundleStage,
} from "../../../../shared/support-bundle/support-bundle.ts";
import type { PlainRecord } from "../../../../shared/values.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { withinTime } from "../../core/workers/within-time.ts";
import { copyFile } from "../../libs/copy-file.ts";
import { messageOf } from "../../libs/message-of.ts";
import { pathExists } from "../../libs/path-exists.ts";
import { rejectOnAbort } from "../../libs/reject-on-abort.ts";
import { createArchive } from "../archive/create-archive.ts";
import { collectDiagnosticFiles, type DiagnosticFile } from "./collectors/collect-diagnostic-files.ts";
import type { VaultDiagnosticContext } from "./collectors/collect-vault-metadata.ts";
import type { BundleLogFile } from "./logs/bundle-log-file.ts";
import { collectRecentLogs } from "./logs/collect-recent-logs.ts";
import { BundleReview } from "./packing/bundle-review.ts";
import type { CollectedBundle } from "./packing/collected-bundle.ts";
import { describeSystem, type SystemInfo } from "./packing/describe-system.ts";
import { type BundleEntry, listEntries } from "./packing/list-entries.ts";
import {
  applyOwnerOnlyDirectoryPermissions,
  deleteExpiredBundles,
  RETAINED_BUNDLES_FOLDER,
} from "./retained-bundles.ts";
import { SupportBundleCancelledError, SupportBundleTimeoutError } from "./support-bundle-errors.ts";

export interface SupportBundleDependencies {
  readonly logger?: NamedLogger;
  readonly resolveVaultContext?: () => Promise<VaultDiagnosticContext | undefined>;
  readonly resolveUserSettings?: () => Promise<PlainRecord | undefined>;
}

export interface SupportBundleRunOptions {
  readonly operationId: string;
  readonly signal: AbortSignal;
  readonly onStageChange: (stage: SupportBundleStage) => void;
  /** Gets the packed bundle, which is saved only once it is approved. */
  readonly onReview?: (review: BundleReview) => void;
}

/** Longer than a working computer takes for any of it. */
const STEP_TIMEOUT_MS = 10_000;
const PACKAGING_TIMEOUT_MS = 120_000;

/** Gathers what helps to find out what is wrong, and lets the user save it as a file. */
export class SupportBundleService {
  readonly #dependencies: SupportBundleDependencies;
  readonly #logger: NamedLogger;

  constructor(dependencies: SupportBundleDependencies = {}) {
    this.#dependencies = dependencies;
    this.#logger = dependencies.logger ?? OTelLoggerFactory.getLogger("kestrune.features.support-bundle");
  }

  /** Never fails: the result tells how it ended. */
  async createBundle(options: SupportBundleRunOptions): Promise<SupportBundleResult> {
    const { operationId, signal, onStageChange } = options;
    this.#logger.info("Starting support bundle creation", { operationId });
    const temporaryFiles: string[] = [];
    try {
      onStageChange("choosing");
      const choice = await this.promptUserChoice();
      this.throwIfAborted(signal);
      if (choice === "cancelled") {
        return { outcome: "cancelled", operationId, reason: "User cancelled support bundle choice" };
      }
      const bundle = await this.collectBundleData(options, temporaryFiles);
      return await this.promptSaveLocation(bundle, options);
    } catch (error) {
      return describeFailure(operationId, signal.aborted ? reasonOf(signal) : error);
    } finally {
      await this.#deleteTemporaryFiles(temporaryFiles);
    }
  }

  async promptUserChoice(): Promise<"save-file" | "cancelled"> {
    const answer = await getPlatformShell().dialogs.messageBox({
      type: "question",
      title: "Support Bundle",
      message: "Create a diagnostic bundle and save it as a file?",
      detail:
        "If you continue, Kestrune may collect a screenshot, recent logs, settings and diagnostic metadata, and local vault diagnostics, then let you save them as a zip archive.",
      buttons: ["Save as File", "Cancel"],
      defaultId: 0,
      cancelId: 1,
    });
    return answer === 0 ? "save-file" : "cancelled";
  }

  async collectBundleData(
    { signal, onStageChange }: SupportBundleRunOptions,
    temporaryFiles: string[],
  ): Promise<CollectedBundle> {
    const missing: MissingBundleFile[] = [];
    onStageChange("collecting");
    this.throwIfAborted(signal);
    const temporaryFolder = getCommonUserPath("temp");
    await mkdir(temporaryFolder, { recursive: true });
    const screenshot = await this.captureScreenshot().catch((error) => {
      this.#logger.warn("Screenshot capture failed, proceeding without it", { error: messageOf(error) });
      missing.push({ name: "screenshot.png", reason: messageOf(error) });
      return undefined;
    });
    this.throwIfAborted(signal);
    const logFiles = await this.collectRecentLogs(temporaryFiles, missing);
    this.throwIfAborted(signal);
    const systemInfo = await this.generateSystemInfo();
    const diagnosticFiles = await rejectOnAbort(signal, async () =>
      this.collectDiagnosticData(await this.resolveVaultContextSafe(), logFiles, missing),
    );

    onStageChange("packaging");
    const timestamp = new Date().toISOString().replace(/[:.]/g, "-");
    const bundleFileName = `kestrune-support-${timestamp}.zip`;
    const zipPath = join(temporaryFolder, bundleFileName);
    temporaryFiles.push(zipPath);
    const bundle = {
      zipPath,
      timestamp,
      bundleFileName,
      screenshot,
      systemInfo,
      logFiles,
      diagnosticFiles,
      missing,
    };
    await this.#writeArchive(bundle, listEntries(bundle), signal);
    return bundle;
  }

  async captureScreenshot(): Promise<Uint8Array> {
    const window = getPlatformShell().windows.focused();
    if (!window) throw new Error("No focused window available — cannot capture screenshot");
    if (window.isMinimized()) throw new Error("Window is minimized — cannot capture screenshot");
    const picture = await withinTime(STEP_TIMEOUT_MS, "The window does not answer", window.page.capture());
    if (picture.length === 0) throw new Error("Screenshot capture returned empty image");
    this.#logger.info("Screenshot captured", { sizeBytes: picture.length });
    return picture;
  }

  collectRecentLogs(temporaryFiles: string[], missing: MissingBundleFile[] = []): Promise<BundleLogFile[]> {
    return collectRecentLogs({ temporaryFiles, missing, logger: this.#logger });
  }

  generateSystemInfo(): Promise<SystemInfo> {
    return describeSystem();
  }

  collectDiagnosticData(
    vault: VaultDiagnosticContext | undefined,
    logFiles: readonly BundleLogFile[],
    missing: MissingBundleFile[] = [],
  ): Promise<DiagnosticFile[]> {
    const { resolveUserSettings = async () => undefined } = this.#dependencies;
    const sources = { vault, logFiles, resolveUserSettings, logger: this.#logger };
    return collectDiagnosticFiles(sources, missing);
  }

  async resolveVaultContextSafe(): Promise<VaultDiagnosticContext | undefined> {
    const { resolveVaultContext = async () => undefined } = this.#dependencies;
    try {
      return await withinTime(STEP_TIMEOUT_MS, "The vaults do not answer", resolveVaultContext());
    } catch (error) {
      this.#logger.warn("Failed to resolve vault context", { error: messageOf(error) });
      return undefined;
    }
  }

  async promptSaveLocation(
    bundle: CollectedBundle,
    options: SupportBundleRunOptions,
  ): Promise<SupportBundleResult> {
    const { operationId, signal, onStageChange, onReview } = options;
    const { bundleFileName, zipPath, missing } = bundle;
    const review = onReview && (await BundleReview.of(listEntries(bundle), missing));
    if (review) onReview(review);
    onStageChange("save-dialog");
    this.throwIfAborted(signal);
    if (review) await this.#leaveOut(await rejectOnAbort(signal, () => review.decision), bundle, signal);
    const { canceled, filePath } = await getPlatformShell().dialogs.save({
      title: "Save support bundle",
      defaultPath: bundleFileName,
      filters: [{ name: "ZIP Archive", extensions: ["zip"] }],
    });
    this.throwIfAborted(signal);
    if (canceled || !filePath) {
      this.#logger.info("User cancelled save dialog", { operationId });
      return { outcome: "cancelled", operationId, reason: "User cancelled save dialog" };
    }
    onStageChange("saving");
    const destination = basename(filePath);
    try {
      await copyFile(zipPath, filePath);
    } catch (error) {
      throw new Error(`Failed to save support bundle to ${destination}`, { cause: error });
    }
    this.#logger.info("Support bundle saved", { operationId, bundleFileName, destination });
    return { outcome: "saved", operationId, filePath, bundleFileName };
  }

  throwIfAborted(signal: AbortSignal): void {
    if (signal.aborted) throw reasonOf(signal);
  }

  applyOwnerOnlyDirectoryPermissions(folder: string): Promise<void> {
    return applyOwnerOnlyDirectoryPermissions(folder, this.#logger);
  }

  async cleanupExpiredRetainedBundles(): Promise<void> {
    const folder = join(getCommonUserPath("kestruneUserData"), RETAINED_BUNDLES_FOLDER);
    if (await pathExists(folder)) await this.cleanupExpiredRetainedBundlesInDirectory(folder);
  }

  async cleanupExpiredRetainedBundlesInDirectory(folder: string): Promise<void> {
    await this.applyOwnerOnlyDirectoryPermissions(folder);
    await deleteExpiredBundles(folder);
  }

  async #writeArchive(bundle: CollectedBundle, entries: readonly BundleEntry[], signal: AbortSignal) {
    const ending = new AbortController();
    const timeout = new SupportBundleTimeoutError("packaging", PACKAGING_TIMEOUT_MS);
    const timer = setTimeout(() => ending.abort(timeout), PACKAGING_TIMEOUT_MS);
    try {
      await createArchive(bundle.zipPath, entries, "zip", {
        zlib: { level: 9 },
        signal: AbortSignal.any([signal, ending.signal]),
      });
    } finally {
      clearTimeout(timer);
    }
    this.#logger.info("Archive created", { bundleFileName: bundle.bundleFileName });
  }

  async #leaveOut(names: readonly string[], bundle: CollectedBundle, signal: AbortSignal): Promise<void> {
    if (names.length > 0) await this.#writeArchive(bundle, listEntries(bundle, names), signal);
  }

  async #deleteTemporaryFiles(paths: readonly string[]): Promise<void> {
    for (const path of paths) {
      await rm(path, { force: true }).catch((error) =>
        this.#logger.warn("A temporary file of a support bundle stays", { error: messageOf(error) }),
      );
    }
  }
}

function reasonOf({ reason }: AbortSignal): Error {
  return reason instanceof Error
    ? reason
    : new SupportBundleCancelledError("The support bundle was cancelled");
}

function describeFailure(operationId: string, error: unknown): SupportBundleResult {
  if (error instanceof SupportBundleTimeoutError) {
    return { outcome: "timedOut", operationId, stage: error.stage, error: error.message };
  }
  // A signal that is aborted without a reason of ours has one of the platform's.
  if (
    error instanceof SupportBundleCancelledError ||
    (error instanceof Error && error.name === "AbortError")
  ) {
    return { outcome: "cancelled", operationId, reason: "User cancelled support bundle creation" };
  }
  return { outcome: "failed", operationId, error: messageOf(error) };
}
