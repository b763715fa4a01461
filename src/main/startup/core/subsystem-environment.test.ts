import { expect, it, vi } from "vitest";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";
import { setupSubsystemEnvironment } from "./subsystem-environment.ts";

const { log, failing, fake } = vi.hoisted(() => {
  const log: string[] = [];
  const failing = new Set<string>();
  const fake = (name: string) =>
    class {
      async initialize(): Promise<void> {
        if (failing.delete(name)) throw new Error(`${name} is broken`);
        log.push(`start ${name}`);
      }
      async shutdown(): Promise<void> {
        log.push(`stop ${name}`);
      }
      getDefaultUserId = () => null;
      /** Takes longer than the application runs. */
      resume = () => new Promise(() => {});
    };
  return { log, failing, fake };
});

vi.mock("../../services/settings/settings-subsystem.ts", () => ({ SettingsSubsystem: fake("settings") }));
vi.mock("../../services/users/user-service.ts", () => ({ UserService: fake("users") }));
vi.mock("../../services/agent/agent-subsystem.ts", () => ({
  AgentSubSystem: class extends fake("agents") {
    expectEnd = () => void log.push("tell agents");
  },
}));
vi.mock("../../services/oauth/oauth-service.ts", () => ({ OAuthService: fake("oauth") }));
vi.mock("../../services/shell/shell-subsystem.ts", () => ({ ShellSubsystem: fake("shell") }));
vi.mock("../../services/archive/archive-subsystem.ts", () => ({ ArchiveSubsystem: fake("archive") }));
vi.mock("../../services/projects/project-subsystem.ts", () => ({ ProjectSubsystem: fake("projects") }));
vi.mock("../../services/receipts/initialize-receipt-stores.ts", () => ({ initializeReceiptStores: vi.fn() }));

// What it starts is there once in a process: another attempt would fail with that, and hide the cause.
const ONCE = { retry: 0 };

it(
  "starts each subsystem once, some only with the first page, and stops them in the opposite order",
  ONCE,
  async () => {
    const container = DIContainer.getInstance();
    const singleton = { type: "singleton" };
    container.bind(ServiceTokens.CentralEventBus, new CentralEventBus(), singleton);
    container.bind(
      ServiceTokens.SchedulerSubsystem,
      { isInitialized: true, expectEnd() {} } as never,
      singleton,
    );
    container.bind(ServiceTokens.SecretStore, {} as never, singleton);
    container.bind(ServiceTokens.DatabaseInfra, {} as never, singleton);

    container.bind(ServiceTokens.ContextInfra, {} as never, singleton);
    const requests = new FakeRequestHub();
    providePlatformShell({ requests } as unknown as Shell);
    const reportFailure = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.startup.subsystems"), "error");

    failing.add("users");
    await setupSubsystemEnvironment();
    expect(log.filter((entry) => entry.startsWith("start"))).toEqual(["start settings"]);
    expect(container.hasBinding(ServiceTokens.UserService)).toBe(false);
    await setupSubsystemEnvironment();
    expect(log.filter((entry) => entry.startsWith("start"))).toEqual(["start settings", "start users"]);
    expect(container.hasBinding(ServiceTokens.UserService)).toBe(true);

    requests.send(BridgeChannel.PAGE_READY);
    const later = ["start agents", "start oauth", "start shell", "start archive", "start projects"];
    await vi.waitFor(() => expect(log.slice(-later.length)).toEqual(later), 30_000);

    // Without imports, which can be switched off, nobody misses what works with them.
    expect(reportFailure).not.toHaveBeenCalledWith("Failed to initialize ImportActions", expect.anything());

    await container.resolve(ServiceTokens.AgentRestart).restartAgents();
    expect(log.at(-1)).toBe("start agents");

    log.length = 0;
    container.removeBinding(ServiceTokens.DatabaseInfra);
    await getRuntimeShutdownBarrier().run();
    const stopped = ["projects", "archive", "shell", "oauth", "agents", "users", "settings"];
    expect(log).toEqual(["tell agents", ...stopped.map((name) => `stop ${name}`)]);
  },
);
