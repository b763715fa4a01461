import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import {
  SupportBundleEventType,
  SupportBundleIpcChannel,
} from "../../../../shared/channels/support-bundle.ts";
import type {
  ApproveBundleRequest,
  BundleFileContent,
  BundleProgress,
  CancelBundleAnswer,
  CancelBundleRequest,
  CreateBundleAnswer,
  CreateBundleRequest,
  ReadBundleFileRequest,
  SupportBundleResult,
  SupportBundleStage,
} from "../../../../shared/support-bundle/support-bundle.ts";
import type { PlainRecord } from "../../../../shared/values.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { VaultDiagnosticContext } from "./collectors/collect-vault-metadata.ts";
import { describeEnd } from "./describe-end.ts";
import { OperationTimeout } from "./operation-timeout.ts";
import type { BundleReview } from "./packing/bundle-review.ts";
import { type BundleVaults, describeActiveVault, readOwnerSettings } from "./resolve-bundle-sources.ts";
import { createSupportBundleChannelConfig } from "./support-bundle-channel-config.ts";
import { SupportBundleCancelledError } from "./support-bundle-errors.ts";
import { SupportBundleService } from "./support-bundle-service.ts";

interface SupportBundleOperation {
  readonly operationId: string;
  readonly controller: AbortController;
  readonly operationTimeout: OperationTimeout;
  stage: SupportBundleStage | "cancelling";
  terminal: boolean;
  /** While somebody looks through the packed bundle. */
  review?: BundleReview;
}

type ChannelConfig = ReturnType<typeof createSupportBundleChannelConfig>;

/** Makes one support bundle at a time, and tells the window how far it is. */
export class SupportBundleSubsystem extends SubSystemBaseClass<ChannelConfig> {
  protected override readonly logger = OTelLoggerFactory.getLogger("kestrune.features.support-bundle");
  readonly #vaults: BundleVaults | undefined;
  readonly #service: SupportBundleService;
  #active: SupportBundleOperation | undefined;

  /** Works without the vaults too: when they don't start, a support bundle is needed most. */
  constructor(eventBus: CentralEventBus, vaults?: BundleVaults) {
    super(eventBus, {
      subsystemName: "support-bundle-subsystem",
      channelConfig: createSupportBundleChannelConfig(),
    });
    this.#vaults = vaults;
    this.#service = new SupportBundleService({
      logger: this.logger,
      resolveVaultContext: () => this.resolveVaultContext(),
      resolveUserSettings: () => this.resolveUserSettings(),
    });
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.setupIpcHandlers();
    void this.cleanupExpiredRetainedBundlesOnInitialize();
    this.logger.info("Support bundle subsystem initialized");
  }

  override async shutdown(): Promise<void> {
    this.logger.info("Support bundle subsystem shutting down");
    if (this.#active && !this.#active.terminal) {
      this.#active.controller.abort(
        new SupportBundleCancelledError("Support bundle subsystem shutting down"),
      );
      this.#active.terminal = true;
      this.#active = undefined;
    }
    await super.shutdown();
  }

  setupIpcHandlers(): void {
    this.onIpcEvent(SupportBundleIpcChannel.CREATE_BUNDLE, (request) => this.handleCreate(request));
    this.onIpcEvent(SupportBundleIpcChannel.CANCEL_BUNDLE, (request) => this.handleCancel(request));
    this.onIpcEvent(SupportBundleIpcChannel.GET_PROGRESS, () => this.getProgress());
    this.onIpcEvent(SupportBundleIpcChannel.READ_FILE, (request) => this.readFile(request));
    this.onIpcEvent(SupportBundleIpcChannel.APPROVE_CONTENTS, (request) => this.approveContents(request));
  }

  async handleCreate({
    operationId = randomUUID(),
    review,
  }: NonNullable<CreateBundleRequest> = {}): Promise<CreateBundleAnswer> {
    if (this.#active && !this.#active.terminal) {
      this.logger.warn("Bundle creation already in progress — returning active operation");
      return { outcome: "alreadyInProgress", operationId: this.#active.operationId };
    }
    const controller = new AbortController();
    const operationTimeout = new OperationTimeout(operationId, controller);
    const operation: SupportBundleOperation = {
      operationId,
      controller,
      operationTimeout,
      stage: "choosing",
      terminal: false,
    };
    this.#active = operation;
    try {
      this.#tell(SupportBundleEventType.BUNDLE_STARTED, { operationId });
      const run = this.#run(operation, review);
      this.observeReleasedServiceFailure(operationId, run);
      const result = await Promise.race([run, operationTimeout.expired]);
      this.publishTerminalResult(result);
      if (result.outcome === "saved") {
        const { bundleFileName } = result;
        this.#tell(SupportBundleEventType.BUNDLE_CREATED, { operationId, bundleFileName });
      }
      return result;
    } catch (error) {
      this.logger.error("Support bundle creation failed", { error: messageOf(error) });
      const failure = { operationId, error: messageOf(error) };
      this.#tell(SupportBundleEventType.BUNDLE_FAILED, { ...failure, step: "createBundle" });
      return { outcome: "failed", ...failure };
    } finally {
      operationTimeout.dispose();
      operation.terminal = true;
      if (this.#active === operation) this.#active = undefined;
    }
  }

  async handleCancel({ operationId }: CancelBundleRequest): Promise<CancelBundleAnswer> {
    // A run that has just ended is no longer cancelled.
    await setImmediate();
    const operation = this.#active;
    if (operation?.operationId !== operationId) return { status: "notFound", operationId };
    if (operation.terminal) return { status: "alreadyTerminal", operationId };
    const { controller, operationTimeout, stage } = operation;
    if (!this.isCancellableStage(stage)) return { status: "notCancellableStage", operationId, stage };
    if (!controller.signal.aborted) {
      const reason = "User requested cancellation";
      operation.stage = "cancelling";
      operationTimeout.clear();
      this.#tell(SupportBundleEventType.BUNDLE_CANCELLING, { operationId, reason });
      controller.abort(new SupportBundleCancelledError(reason));
    }
    return { status: "cancelRequested", operationId };
  }

  getProgress(): BundleProgress | null {
    if (!this.#active || this.#active.terminal) return null;
    const { operationId, stage, review } = this.#active;
    return { operationId, stage, contents: review?.contents };
  }

  readFile({ operationId, name }: ReadBundleFileRequest): Promise<BundleFileContent> {
    return this.#findReview(operationId).read(name);
  }

  approveContents({ operationId, leftOut }: ApproveBundleRequest): void {
    this.#findReview(operationId).approve(leftOut);
    this.#active!.review = undefined;
  }

  async resolveVaultContext(): Promise<VaultDiagnosticContext | undefined> {
    try {
      return this.#vaults && (await describeActiveVault(this.#vaults));
    } catch (error) {
      this.logger.warn("Failed to resolve vault context for diagnostics", { error: messageOf(error) });
      return undefined;
    }
  }

  async resolveUserSettings(): Promise<PlainRecord | undefined> {
    try {
      return this.#vaults && (await readOwnerSettings(this.#vaults));
    } catch (error) {
      this.logger.warn("Failed to resolve user settings for diagnostics", { error: messageOf(error) });
      return undefined;
    }
  }

  publishStage(operationId: string, stage: SupportBundleStage): void {
    if (this.#active?.operationId !== operationId) return;
    this.#active.stage = stage;
    this.#tell(SupportBundleEventType.BUNDLE_STAGE_CHANGED, { operationId, stage });
  }

  publishTerminalResult(result: CreateBundleAnswer): void {
    const { operationId } = result;
    if (this.#active?.operationId === operationId) this.#active.terminal = true;
    if (result.outcome === "alreadyInProgress") return;
    const end = describeEnd(result);
    if (end) this.#tell(end.type, { operationId, ...end.payload });
    else this.logger.warn("Unknown support bundle outcome", { result });
  }

  /** After a time-out the window has its answer, while the run may still come to an end. */
  observeReleasedServiceFailure(operationId: string, run: Promise<SupportBundleResult>): void {
    run.catch((error) => {
      if (this.#active?.operationId === operationId) return;
      this.logger.warn("Support bundle service settled after operation release", {
        operationId,
        error: messageOf(error),
      });
    });
  }

  isCancellableStage(stage: BundleProgress["stage"]): boolean {
    return stage !== "saving";
  }

  async cleanupExpiredRetainedBundlesOnInitialize(): Promise<void> {
    try {
      await this.#service.cleanupExpiredRetainedBundles();
    } catch (error) {
      this.logger.warn("Support bundle retained-copy cleanup failed", { error: messageOf(error) });
    }
  }

  async #run(operation: SupportBundleOperation, review = false): Promise<SupportBundleResult> {
    const { operationId, controller, operationTimeout } = operation;
    this.#restoreLogFolder();
    return this.#service.createBundle({
      operationId,
      signal: controller.signal,
      onStageChange: (stage) => {
        this.publishStage(operationId, stage);
        operationTimeout.arm(stage);
      },
      ...(review && {
        onReview: (packed: BundleReview) => {
          operation.review = packed;
        },
      }),
    });
  }

  // Somebody may have deleted it while the application runs. It doesn't hold up the first stage.
  #restoreLogFolder(): void {
    try {
      mkdirSync(getCommonUserPath("logs"), { recursive: true });
    } catch (error) {
      this.logger.warn("The folder of the logs can't be made", { error: messageOf(error) });
    }
  }

  #findReview(operationId: string): BundleReview {
    const { review } = this.#active?.operationId === operationId ? this.#active : {};
    if (!review) throw new Error("This support bundle is not open any more");
    return review;
  }

  #tell(type: string, payload: Record<string, unknown>): void {
    this.publish(type, { ...payload, timestamp: Date.now() });
  }
}
