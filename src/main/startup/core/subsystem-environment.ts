import { setImmediate as hearBrowser } from "node:timers/promises";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { messageOf } from "../../libs/message-of.ts";
import { DatastoreSubsystem } from "../../services/datastore/datastore-subsystem.ts";
import type { EventRecorder } from "../../services/event-store/event-recorder.ts";
import { EventStoreSubsystem } from "../../services/event-store/event-store-subsystem.ts";
import { EVENT_STORE_DATABASE, startEventStore } from "../../services/event-store/start-event-store.ts";
import { initializeReceiptStores } from "../../services/receipts/initialize-receipt-stores.ts";
import { SearchService } from "../../services/sessions/search-service.ts";
import { SessionService } from "../../services/sessions/session-service.ts";
import { getFlagCache } from "../../services/settings/flag-cache.ts";
import { SettingsSubsystem } from "../../services/settings/settings-subsystem.ts";
import { UserService } from "../../services/users/user-service.ts";
import { VaultSubsystem } from "../../services/vault/vault-subsystem.ts";
import { VaultRepairSubsystem } from "../../services/vault-repair/vault-repair-subsystem.ts";
import { isEndAgreed } from "../life/quit-question.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";
import type { Subsystem, SubsystemLine } from "./subsystem-line.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.startup.subsystems");
const container = DIContainer.getInstance();
const resolve = container.resolve.bind(container);
const bus = () => resolve(ServiceTokens.CentralEventBus);

/** In the order in which they start, each after those that it works with. They stop in the opposite order. */
const SUBSYSTEMS: readonly SubsystemLine[] = [
  {
    name: "SettingsSubsystem",
    token: ServiceTokens.SettingsSubsystem,
    create: () => new SettingsSubsystem(bus(), new SettingsStorage(resolve(ServiceTokens.DatabaseInfra))),
  },
  {
    name: "UserService",
    token: ServiceTokens.UserService,
    create: () => new UserService(OTelLoggerFactory.getLogger("kestrune.services.users"), bus()),
    // The subsystems below ask for them, and the window before it renders.
    afterwards: prefetchFeatureFlags,
  },
  // Before the vaults: it goes on with interrupted work as soon as one is selected.
  {
    name: "DatastoreSubsystem",
    token: ServiceTokens.DatastoreSubsystem,
    create: () => new DatastoreSubsystem(bus()),
  },
  {
    name: "VaultSubsystem",
    token: ServiceTokens.VaultSubsystem,
    create: () => {
      const { vaultService } = resolve(ServiceTokens.FileSystemInfra);
      return new VaultSubsystem(bus(), vaultService, vaultService.config.appDataPath);
    },
  },
  {
    name: "VaultRepairSubsystem",
    create: () =>
      new VaultRepairSubsystem(bus(), {
        vaults: resolve(ServiceTokens.FileSystemInfra).vaultService,
        connections: resolve(ServiceTokens.DatabaseInfra).connectionManager,
        application: getPlatformShell().application,
        isRestartAgreed: () => isEndAgreed("restart", getPlatformShell().windows.focused()),
      }),
  },
  {
    name: "DataGridQuerySubsystem",
    create: () => {
      const dataGrid = resolve(ServiceTokens.DataGridQuerySubsystem);
      dataGrid.setContextService(resolve(ServiceTokens.ContextInfra).contextService);
      dataGrid.setDbInfra(resolve(ServiceTokens.DatabaseInfra));
      return dataGrid;
    },
  },
  {
    name: "EventStoreSubsystem",
    create: () =>
      new EventStoreSubsystem(
        bus(),
        () => resolve(ServiceTokens.DatabaseInfra).connectionManager.getRawConnection(EVENT_STORE_DATABASE),
        (error) => eventRecorder?.replaceIfDamaged(error),
      ),
  },
  { name: "SessionService", token: ServiceTokens.SessionService, create: () => new SessionService(bus()) },
  {
    name: "SearchService",
    token: ServiceTokens.SearchService,
    create: () => new SearchService(resolve(ServiceTokens.SessionService), bus()),
  },
];

const firstPaint = Promise.withResolvers<void>();
const firstPage = Promise.withResolvers<void>();
const running = new Map<string, Subsystem>();
let eventRecorder: EventRecorder | undefined;
let laterStart: Promise<void> | undefined;

/** Starts what stands on the databases and the file system. A second run starts only what has failed before. */
export async function setupSubsystemEnvironment(): Promise<void> {
  const barrier = getRuntimeShutdownBarrier();
  barrier.tellFirst("scheduled-runs", () => resolve(ServiceTokens.SchedulerSubsystem).expectEnd());
  barrier.tellFirst("subsystems", () => {
    for (const subsystem of running.values()) subsystem.expectEnd?.();
  });
  barrier.stopFirst("action-work", async () => findService(ServiceTokens.ActionWorkRuntime)?.shutdown());
  barrier.stopFirst("subsystem-environment", shutdownSubsystemEnvironment);
  container.rebind(ServiceTokens.AgentRestart, { restartAgents }, { type: "singleton" });
  const receipts = await initializeReceiptStores(container, logger);
  if (receipts) barrier.stopLast("receipts", () => receipts.close());
  await recordEvents();
  await startScheduler();
  await startAll(SUBSYSTEMS);
  if (isStopping()) return;
  await startImports();
  laterStart ??= startLaterSubsystems();
}

async function startAll(lines: readonly SubsystemLine[]): Promise<void> {
  for (const line of lines) {
    // The browser starts meanwhile, and each of its answers would wait until all of them run.
    await hearBrowser();
    if (isStopping()) return;
    if (line.needs && !container.hasBinding(line.needs)) continue;
    if (!running.has(line.name)) await start(line);
    await line.afterwards?.();
  }
}

function isStopping(): boolean {
  const barrier = getRuntimeShutdownBarrier();
  return barrier.isRunning() || barrier.isComplete();
}

/**
 * The agents while the first window, already painted, still fetches its interface, the others once that runs. What pages
 * ask of them waits. Never fails.
 */
function startLaterSubsystems(): Promise<void> {
  const { requests } = getPlatformShell();
  requests.once(BridgeChannel.PAGE_READY, () => firstPage.resolve());
  findService(ServiceTokens.WindowManager)?.onWindowBuilt((_name, window) =>
    window.on("first-paint", () => firstPaint.resolve()),
  );
  const started = Promise.race([firstPaint.promise, firstPage.promise])
    .then(() => loadAndStart(async () => [(await import("./agents-line.ts")).AGENTS]))
    .then(() => firstPage.promise)
    .then(() => loadAndStart(async () => (await import("./later-subsystems.ts")).LATER_SUBSYSTEMS));
  requests.expectHandlers(started);
  findService(ServiceTokens.ActionRegistry)?.expectActions(started);
  // Its answers may be about what has only started now. Whoever closes the application doesn't wait for them.
  void started.then(resumeAssistant);
  return started;
}

/** Never fails. Whoever closes the application at once doesn't wait for what it would have loaded. */
async function loadAndStart(load: () => Promise<readonly SubsystemLine[]>): Promise<void> {
  if (isStopping()) return;
  try {
    await startAll(await load());
  } catch (error) {
    logger.error("Some subsystems could not be loaded", { error });
  }
}

async function resumeAssistant(): Promise<void> {
  if (!isStopping()) await findService(ServiceTokens.AgentService)?.resume?.();
}

/** A subsystem that was shut down can't start again: a new one takes its place. */
async function restartAgents(): Promise<void> {
  const { AGENTS } = await import("./agents-line.ts");
  if (!isStopping()) await start(AGENTS);
}

/** Stops everything that takes in work, before the services that do the work stop. */
async function shutdownSubsystemEnvironment(): Promise<void> {
  // Nothing starts any more, and whoever waits for it goes on.
  firstPage.resolve();
  await laterStart;
  for (const [name, subsystem] of [...running].reverse()) {
    try {
      await subsystem.shutdown();
    } catch (error) {
      logger.warn(`${name} shutdown failed (non-fatal)`, { error: messageOf(error) });
    }
    running.delete(name);
  }
}

// Each subsystem that starts later registers its events, and finds nowhere to do so if this comes after it.
async function recordEvents(): Promise<void> {
  eventRecorder ??= await startEventStore(container);
  // It starts with the databases, before there is a history.
  findService(ServiceTokens.EmbeddingSubsystem)?.registerPersistableEvents();
  const recorder = eventRecorder;
  if (recorder) getRuntimeShutdownBarrier().stopLast("event-store", () => recorder.stop());
}

// It is bound with the core services, and has a place of its own in the shutdown.
async function startScheduler(): Promise<void> {
  const scheduler = resolve(ServiceTokens.SchedulerSubsystem);
  if (scheduler.isInitialized) return;
  try {
    await scheduler.initialize();
  } catch (error) {
    logger.error("Failed to initialize SchedulerSubsystem", { error });
  }
}

// As the scheduler, it is bound with the core services, unless it is switched off, and stops in its own place.
async function startImports(): Promise<void> {
  if (!container.hasBinding(ServiceTokens.ImportV2Subsystem)) return;
  const imports = resolve(ServiceTokens.ImportV2Subsystem);
  if (imports.isInitialized) return;
  try {
    await imports.initialize();
    logger.info("ImportV2Subsystem initialized");
  } catch (error) {
    logger.error("Failed to initialize ImportV2Subsystem", { error });
  }
}

async function start({ name, token, create }: SubsystemLine): Promise<void> {
  let subsystem: Subsystem | undefined;
  try {
    subsystem = create();
    await subsystem.initialize();
    running.set(name, subsystem);
    if (isStopping()) subsystem.expectEnd?.();
    if (token) container.rebind(token, subsystem, { type: "singleton" });
    logger.info(`${name} initialized`);
  } catch (error) {
    logger.error(`Failed to initialize ${name}`, { error });
    await subsystem?.shutdown().catch(() => {});
  }
}

async function prefetchFeatureFlags(): Promise<void> {
  if (
    !container.hasBinding(ServiceTokens.UserService) ||
    !container.hasBinding(ServiceTokens.SettingsSubsystem)
  )
    return;
  const userId = resolve(ServiceTokens.UserService).getDefaultUserId();
  if (userId) await getFlagCache().prefetch(userId, resolve(ServiceTokens.SettingsSubsystem).getStorage());
}
