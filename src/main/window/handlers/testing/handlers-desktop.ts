/*
 * Sets up the surroundings in which handler tests run: a fake shell with spies, a fake window, an
 * event bus that records, and the globals that handlers rely on. Tests construct it, bind the
 * services they need, start a handler family and send requests. The container is shared by the
 * whole process, so shutdown has to follow each test.
 */
import { vi } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import type { ServiceToken } from "../../../core/container/service-token.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { EventManager } from "../../../core/events/event-manager.ts";
import type { HandlerConfig, RequestHandlers } from "../../../core/events/handler-family.ts";
import { getPlatformShell, providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { FileSystemInterface } from "../../files/file-system-interface.ts";
import { FakeDesktop } from "../../testing/fake-desktop.ts";
import { FakeWindow } from "../../testing/fake-window.ts";

/** A desktop whose main window asks the older request handlers. */
export class HandlersDesktop extends FakeDesktop {
  readonly window = new FakeWindow({});
  readonly events: BusEvent[] = [];
  readonly openDialog = vi.fn();
  readonly quit = vi.fn();
  readonly forgetPages = vi.fn();
  readonly clipboard = { writeText: vi.fn(async () => {}), writeImage: vi.fn(async () => {}) };
  readonly #container = DIContainer.getInstance();

  constructor() {
    super();
    // Read after super() and then spread, so the spies replace single functions while the rest of
    // the shell stays as it was.
    const shell = getPlatformShell();
    providePlatformShell({
      ...shell,
      application: {
        ...shell.application,
        version: "1.2.3",
        isPackaged: false,
        quit: this.quit,
        forgetPages: this.forgetPages,
      },
      dialogs: { ...shell.dialogs, open: this.openDialog },
      clipboard: this.clipboard,
    } as unknown as Shell);
    const fileSystem = new FileSystemInterface();
    globalThis.INTERFACE_API = { INTERFACE_FILE_SYSTEM: fileSystem } as typeof globalThis.INTERFACE_API;
    globalThis.mainWindowGlobal = this.window;
    const bus = new CentralEventBus();
    bus.subscribe((event) => this.events.push(event));
    // Bound in the constructor, because SystemHandlers resolves the bus as soon as it is
    // constructed.
    this.bind(ServiceTokens.CentralEventBus, bus);
  }

  /** Whatever of a service the test needs. */
  bind<Service>(token: ServiceToken<Service>, service: Partial<NoInfer<Service>>): void {
    // Rebinding lets a test replace a service that is already bound. The cast hides what a partial
    // service lacks, so a missing method shows up only when it is called.
    this.#container.rebind(token as ServiceToken, service, { type: "singleton" });
  }

  start(Family: new (config: HandlerConfig) => RequestHandlers): void {
    // Uses the constructor and not getInstance, which would hand back handlers tied to an earlier
    // test's window and bus.
    new Family({ window: this.window, service: {} as EventManager }).setup();
  }

  override shutdown(): void {
    super.shutdown();
    // Drops the bindings, which would otherwise carry over to the next test.
    this.#container.reset();
    globalThis.mainWindowGlobal = undefined;
  }
}
