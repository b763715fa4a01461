import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { ArchiveService } from "./archive-service.ts";
import { CreateZipInputSchema, CreateZipOutputSchema } from "./create-zip-schema.ts";

const ARCHIVE_DOMAIN = "archive";

// Archives of a whole vault take minutes.
const CREATE_ZIP_TIMEOUT_MS = 300_000;

/** Offers archives as an action. The window has no channel of its own to it. */
export class ArchiveSubsystem extends SubSystemBaseClass {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.archive");
  readonly #service = new ArchiveService();

  constructor(eventBus: CentralEventBus) {
    super(eventBus, { subsystemName: "archive-subsystem" });
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.offerActions([createZipAction(this.#service)]);
    this.#logger.info("Archive subsystem initialized");
  }

  override async shutdown(): Promise<void> {
    this.#logger.info("Archive subsystem shutting down");
    await super.shutdown();
  }

  getService(): ArchiveService {
    return this.#service;
  }
}

// It writes without asking. Offered to agents or over "mcp", it would need an approval first.
function createZipAction(service: ArchiveService): ActionDefinition {
  return defineAction({
    id: "archive.createZip",
    name: "Create Archive (zip)",
    description:
      "Create a zip archive from files or folders inside the active vault data dir or an OS standard location " +
      "(Downloads, Documents, Desktop). Symlinks are skipped and recorded in warnings.",
    domain: ARCHIVE_DOMAIN,
    inputSchema: CreateZipInputSchema,
    outputSchema: CreateZipOutputSchema,
    vaultScoped: true,
    idempotent: false,
    longRunning: true,
    timeoutMs: CREATE_ZIP_TIMEOUT_MS,
    tags: ["archive", "filesystem"],
    surfaces: ["in-app", "internal"],
    agentExposable: false,
    tier: ["free"],
    sideEffectClass: "write",
    trustLevel: "sandboxed",
    execute: (input, { ctx, abortSignal }) => service.createZip(input, ctx, abortSignal),
  });
}
