/*
 * Puts the preview action of the local utility model on offer and inspects model files for other
 * services. During initialization the database and event bus from the constructor go into that
 * action, while settings and worker pool go in as lookup functions. Inspecting a file is
 * independent of the action and uses none of this state.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { SubSystemBaseClass } from "../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { UtilityModelInspector } from "../utility-model-inspector.ts";
import { createBlockAiMetadataPreviewAction } from "./block-preview/create-block-ai-metadata-preview-action.ts";

/** Offers what the small model inside the application can do for the user. */
export class LocalUtilitySubsystem extends SubSystemBaseClass implements UtilityModelInspector {
  readonly #dbInfra: DatabaseInfrastructure;

  constructor(eventBus: CentralEventBus, dbInfra: DatabaseInfrastructure) {
    super(eventBus, { subsystemName: "local-utility" });
    this.#dbInfra = dbInfra;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const preview = createBlockAiMetadataPreviewAction({
      dbInfra: this.#dbInfra,
      eventBus: this.eventBus,
      logger: OTelLoggerFactory.getLogger("kestrune.services.local-utility"),
      // Both lookups run when the action calls them, so neither service needs to be registered
      // yet. Without a settings service the storage is undefined.
      getSettingsStorage: () => findService(ServiceTokens.SettingsSubsystem)?.getStorage(),
      getWorkerPool: () => findService(ServiceTokens.WorkerPoolSubsystem),
    });
    this.offerActions([preview]);
  }

  async inspectUtilityModelFile(path: string) {
    // Imported on demand, so creating this subsystem doesn't load the inspection code.
    const { inspectUtilityModelFile } = await import("./inspect-utility-model-file.ts");
    return inspectUtilityModelFile(path);
  }
}
