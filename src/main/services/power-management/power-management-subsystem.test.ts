/*
 * Checks the power subsystem against a fake shell. The blocker functions are mocks, and the
 * listeners that the subsystem registers land in a map, from which a test can fire them by name. A
 * real event bus passes on what is published, and its types are collected in a list. The mocks,
 * the map and the list are shared, so they are renewed before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PowerEventType } from "../../../../shared/channels/power.ts";
import type { Shell, ShellPower } from "../../../shell/api/shell.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { PowerManagementSubsystem } from "./power-management-subsystem.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const startBlocker = vi.fn<ShellPower["startBlocker"]>();
const stopBlocker = vi.fn<ShellPower["stopBlocker"]>();

let listeners: Map<string, () => void>;
let heard: string[];

beforeEach(() => {
  // Also drops the implementations, so startBlocker has to get its own again right after.
  vi.resetAllMocks();
  let lastId = 0;
  // Ids count from 1 in each test, which is why the first one expects stopBlocker to receive 1.
  startBlocker.mockImplementation(() => ++lastId);
  listeners = new Map();
  heard = [];
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
});
afterEach(() => providePlatformShell(undefined));

function create(platform: NodeJS.Platform = "linux"): PowerManagementSubsystem {
  const bus = new CentralEventBus();
  bus.subscribe(({ type }) => heard.push(type));
  const on = ((name: string, listener: () => void) => {
    listeners.set(name, listener);
    // Ending a subscription removes its entry, so the size of the map tells how many are still
    // registered.
    return () => listeners.delete(name);
  }) as unknown as ShellPower["on"];
  return new PowerManagementSubsystem(bus, { startBlocker, stopBlocker }, { on }, logger, platform);
}

it("keeps the machine awake with one blocker until the last who needs it is done", () => {
  const power = create();
  const first = power.acquire("import:1");
  const second = power.acquire();
  expect(startBlocker).toHaveBeenCalledOnce();
  power.release(first);
  // The set no longer holds this token, so the count stays at 1 and the second holder keeps the
  // blocker.
  power.release(first);
  expect(power.isActive()).toBe(true);
  power.release(second);
  expect(power.isActive()).toBe(false);
  expect(stopBlocker.mock.calls).toEqual([[1]]);
  // Each call of release is logged, also the repeated one: three entries for two acquisitions.
  const released = logger.info.mock.calls.filter(([message]) => message === "power:blocker_released");
  expect(released.map(([, { reason, acquisitionCount }]) => [reason, acquisitionCount])).toEqual([
    ["import:1", 1],
    ["import:1", 1],
    ["unknown", 0],
  ]);
});

it("tells who asked when the machine can't be kept awake, and tries again for the next", () => {
  const power = create();
  // Fails just once. No token is stored then, so the next acquire finds the set empty and starts a
  // blocker anew.
  startBlocker.mockImplementationOnce(() => {
    throw new Error("refused");
  });
  expect(() => power.acquire("import:1")).toThrow("refused");
  expect(power.isActive()).toBe(false);
  // The manager forgets the id before it stops the blocker and catches the error, so release
  // doesn't throw.
  stopBlocker.mockImplementationOnce(() => {
    throw new Error("gone");
  });
  power.release(power.acquire("import:2"));
  expect(power.isActive()).toBe(false);
});

it("tells the bus what the system announces, until it is cleaned up", async () => {
  const power = create();
  await power.initialize();
  expect([...listeners.keys()]).toEqual(["suspend", "resume", "lock", "unlock", "mains", "battery"]);
  await expect(power.initialize()).rejects.toThrow("already initialized");
  listeners.get("suspend")!();
  // Nothing is awaited in between: the event has to be published within the notice.
  expect(heard.at(-1)).toBe(PowerEventType.SUSPEND);
  expect(logger.warn).toHaveBeenCalledWith("power:monitor_event", {
    metric: "power.monitor.suspend",
    event: "suspend",
    platform: "linux",
    timestamp: expect.any(Number),
  });

  const handle = power.acquire("datastore-delete");
  await power.shutdown();
  expect(listeners.size).toBe(0);
  expect(stopBlocker).toHaveBeenCalledOnce();
  // The shutdown has cleared the tokens, so this late release finds nothing to delete and doesn't
  // stop a blocker again.
  power.release(handle);
  expect(stopBlocker).toHaveBeenCalledOnce();
});

it("follows the notices that only macOS gives there", async () => {
  await create("darwin").initialize();
  // Six notices common to the platforms and five of macOS.
  expect(listeners.size).toBe(11);
});
