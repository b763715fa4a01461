/*
 * Turns the power notices of the operating system into events on the bus, and hands out handles
 * that hold off sleep. Initialization registers one listener for each row of the notice tables,
 * and a listener logs and publishes under the event type of its row. Acquiring and releasing go to
 * the blocker manager, which counts the holders, while this class adds the log entries. Cleanup
 * takes the reverse way and ends by dropping the blocker.
 */
import { PowerEventType } from "../../../../shared/channels/power.ts";
import type { PowerNotices, ShellPower } from "../../../shell/api/shell.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { type PowerEvent, powerChannelConfig } from "./power-channel-config.ts";
import { type AcquisitionHandle, PowerSaveBlockerManager } from "./power-save-blocker-manager.ts";

/**
 * Ties a notice of the shell to the event it becomes and the level at which it is logged.
 */
type MonitorRow = readonly [notice: keyof PowerNotices, event: PowerEventType, level: "info" | "warn"];

const MONITOR_ROWS: readonly MonitorRow[] = [
  ["suspend", PowerEventType.SUSPEND, "warn"],
  ["resume", PowerEventType.RESUME, "info"],
  ["lock", PowerEventType.LOCK_SCREEN, "info"],
  ["unlock", PowerEventType.UNLOCK_SCREEN, "info"],
  ["mains", PowerEventType.ON_AC, "info"],
  ["battery", PowerEventType.ON_BATTERY, "info"],
];

/**
 * Added after the common rows when the platform is darwin, which makes eleven listeners instead of
 * six.
 */
const MAC_MONITOR_ROWS: readonly MonitorRow[] = [
  ["shutdown", PowerEventType.SHUTDOWN, "warn"],
  ["thermal-state", PowerEventType.THERMAL_STATE_CHANGE, "info"],
  ["speed-limit", PowerEventType.SPEED_LIMIT_CHANGE, "info"],
  ["login-active", PowerEventType.USER_DID_BECOME_ACTIVE, "info"],
  ["login-inactive", PowerEventType.USER_DID_RESIGN_ACTIVE, "info"],
];

/** Keeps the machine awake during long work, and tells the bus when it sleeps, wakes or changes its power. */
export class PowerManagementSubsystem extends SubSystemBaseClass<typeof powerChannelConfig> {
  readonly #manager: PowerSaveBlockerManager;
  readonly #monitor: Pick<ShellPower, "on">;
  readonly #logger: NamedLogger;
  readonly #platform: NodeJS.Platform;
  /**
   * One function for each registered notice, kept until monitoring ends.
   */
  #monitorUnsubs: (() => void)[] = [];

  /**
   * The platform is a parameter so that the macOS rows can be tried on another system.
   */
  constructor(
    eventBus: CentralEventBus,
    blocker: Pick<ShellPower, "startBlocker" | "stopBlocker">,
    monitor: Pick<ShellPower, "on">,
    logger: NamedLogger = OTelLoggerFactory.getLogger("kestrune.services.power"),
    platform = process.platform,
  ) {
    super(eventBus, { subsystemName: "power-management-subsystem", channelConfig: powerChannelConfig });
    this.#manager = new PowerSaveBlockerManager(blocker);
    this.#monitor = monitor;
    this.#logger = logger;
    this.#platform = platform;
  }

  override async initialize(): Promise<void> {
    // Has to come first: when the base class refuses a second call, no notice gets a second
    // listener.
    await super.initialize();
    this.#logger.info("power:subsystem_initialized", { platform: this.#platform });
    // Goes out before the listeners exist, so it precedes the events of the notices.
    this.publish(PowerEventType.SUBSYSTEM_INITIALIZED, this.#createEvent());
    const rows = this.#platform === "darwin" ? [...MONITOR_ROWS, ...MAC_MONITOR_ROWS] : MONITOR_ROWS;
    for (const row of rows) this.#registerMonitorEvent(row);
  }

  /** Fails when the machine can't be kept awake; long work then goes on without. */
  acquire(reason?: string): AcquisitionHandle {
    // Throws before the log entry is written, so an acquisition is logged only once its handle
    // exists.
    const handle = this.#manager.acquire(reason);
    this.#logger.info("power:blocker_acquired", {
      metric: "power.blocker.start",
      platform: this.#platform,
      acquisitionCount: this.#manager.getAcquisitionCount(),
      reason,
    });
    return handle;
  }

  release(handle: AcquisitionHandle): void {
    // The count is read after this: with two holders, the first release logs 1 and the second 0. A
    // repeated release changes nothing in the manager but is logged all the same.
    handle.release();
    this.#logger.info("power:blocker_released", {
      metric: "power.blocker.stop",
      reason: handle.token.description ?? "unknown",
      platform: this.#platform,
      acquisitionCount: this.#manager.getAcquisitionCount(),
    });
  }

  /** For diagnostics. */
  isActive(): boolean {
    return this.#manager.isActive();
  }

  override async cleanup(): Promise<void> {
    // First, so that no late notice starts anything while the subsystem goes down.
    this.#endMonitoring();
    await super.cleanup();
    // Handles may still be out. Their tokens are gone after this, so releasing them later does
    // nothing.
    this.#manager.forceRelease();
  }

  // All of it happens within the notice: a machine about to sleep leaves some 200 ms.
  #registerMonitorEvent([notice, eventName, level]: MonitorRow): void {
    const handler = () => {
      // Made once, so that the log entry and the bus event carry the same timestamp.
      const event = this.#createEvent();
      this.#logger[level]("power:monitor_event", {
        metric: `power.monitor.${notice}`,
        event: notice,
        ...event,
      });
      this.publish(eventName, event);
    };
    this.#monitorUnsubs.push(this.#monitor.on(notice, handler));
  }

  #endMonitoring(): void {
    for (const unsubscribe of this.#monitorUnsubs) {
      // Caught one by one, so that a listener that can't be removed doesn't keep the others
      // registered.
      try {
        unsubscribe();
      } catch (error) {
        this.#logger.error("power:monitor_unsub_failed", { error });
      }
    }
    // A further run then finds nothing to unsubscribe.
    this.#monitorUnsubs = [];
  }

  #createEvent(): PowerEvent {
    return { platform: this.#platform, timestamp: Date.now() };
  }
}
