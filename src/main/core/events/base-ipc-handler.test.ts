/*
 * Runs the base class for request handlers and the single-channel registration against a fake
 * request hub. A small handler family registers its channels on the hub, and the tests then invoke
 * them as the window would. The hub is provided as the platform shell before anything registers,
 * because registration asks for the shell at that moment.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { providePlatformShell } from "../platform/platform-shell.ts";
import { BaseIpcHandler, type HandlerService } from "./base-ipc-handler.ts";
import { EventManager } from "./event-manager.ts";
import { registerIpcChannel } from "./register-ipc-channel.ts";

class GardenHandler extends BaseIpcHandler {
  constructor(service?: HandlerService) {
    super({ window: undefined, service: EventManager.getInstance() }, service);
  }

  registerHandlers(): void {
    this.registerHandler("garden:size", (_event, width: number, length: number) => width * length);
    // The channel is already taken, and the failed attempt must neither replace the first handler
    // nor stop the registration that follows. So 3 and 4 still give 12, not "twice".
    this.registerHandler("garden:size", () => "twice");
    this.registerSafeHandler("garden:water", (litres: number, ...more: unknown[]) => {
      if (litres < 0) throw new Error("No water");
      return [litres, more];
    });
  }
}

describe("older request handlers", () => {
  let hub: FakeRequestHub;

  // A fresh hub keeps one test's channels out of the next. Constructing the manager makes sure
  // getInstance finds one without turning to the container; from the second test on it yields the
  // same object.
  beforeEach(() => {
    hub = new FakeRequestHub();
    providePlatformShell({ requests: hub } as unknown as Shell);
    new EventManager();
  });
  afterEach(() => providePlatformShell(undefined));

  it("answers the window, even when one of a family's channels is taken", async () => {
    new GardenHandler().setup();
    expect(await hub.invoke("garden:size", 3, 4)).toBe(12);
    // A safe handler gets the first argument alone, so "ignored" is dropped and the rest list
    // stays empty.
    expect(await hub.invoke("garden:water", 5, "ignored")).toEqual([5, []]);
    await expect(hub.invoke("garden:water", -1)).rejects.toThrow("No water");
  });

  it("hands requests to a service, and refuses without one", async () => {
    const beds = ["roses"];
    const service = { plant: (name: string) => beds.push(name) };
    new GardenHandler(service).registerServiceHandler("garden:plant", "plant");
    // The answer is what push returns, the new length: one bed before, two after.
    expect(await hub.invoke("garden:plant", "tulips")).toBe(2);
    // The refusal comes while registering, not when the first request arrives.
    expect(() => new GardenHandler().registerServiceHandler("garden:sow", "sow")).toThrow(
      "No service registered for handler on channel: garden:sow",
    );
  });

  it("registers a single channel once per process", async () => {
    const handler = ({ payloadInput }: { payloadInput: unknown }) => ({ payloadInput });
    expect(registerIpcChannel("garden:open", handler)).toEqual({
      channel: "garden:open",
      payloadType: {},
      returnType: {},
    });
    expect(() => registerIpcChannel("garden:open", () => "second")).toThrow(
      'Channel "garden:open" has already been registered',
    );
    // A missing argument becomes null, while 0 passes unchanged; a test for truthiness would have
    // lost it.
    expect(await hub.invoke("garden:open")).toEqual({ payloadInput: null });
    expect(await hub.invoke("garden:open", 0)).toEqual({ payloadInput: 0 });
  });
});
