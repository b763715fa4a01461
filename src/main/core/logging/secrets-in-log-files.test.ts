/*
 * Sends one marked key through requests, events and log calls, then searches all the files that
 * the loggers and the event log wrote. The real factory, event bus and file observer share a
 * temporary folder; only the shell with its request hub is faked. Everything has to be flushed and
 * closed before the search, or late lines would escape it.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { z } from "zod";
import { HITLEventType } from "../../../../shared/agent/hitl-event-type.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { sanitizeErrorText } from "../../libs/sanitize-error-text.ts";
import { createBusEvent } from "../event-bus/bus-event.ts";
import { CentralEventBus } from "../event-bus/central-event-bus.ts";
import { EventLogFileObserver } from "../event-bus/observers/event-log-file-observer.ts";
import { providePlatformShell } from "../platform/platform-shell.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";

const KEY = "sk-marked-7f3a9c51";

const channelConfig = buildChannelConfig((channels) =>
  channels.withDirectResponseChannel("keys:save", { requestSchema: z.object({ apiKey: z.string() }) }),
);

let folder: string;
let requests: FakeRequestHub;
let bus: CentralEventBus;
let eventLog: EventLogFileObserver;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-secrets-"));
  // Development also keeps a debug file, so the most detailed records are searched too.
  OTelLoggerFactory.initialize({
    logsDirectory: folder,
    environment: "development",
    console: { enabled: false },
  });
  requests = new FakeRequestHub();
  providePlatformShell({ requests } as unknown as Shell);
  bus = new CentralEventBus();
  eventLog = new EventLogFileObserver(folder);
  bus.subscribe((event) => eventLog.onEvent(event));
});

afterEach(() => {
  providePlatformShell(undefined);
  rmSync(folder, { recursive: true });
});

async function startKeys(eventBus: Pick<CentralEventBus, "publish" | "subscribe">): Promise<void> {
  const keys = new SubSystemBaseClass(eventBus, { subsystemName: "keys", channelConfig });
  await keys.initialize();
  // Returns the request, so the key travels in the response as well.
  keys.onIpcEvent("keys:save", (request) => request);
}

it("writes a key to no file, whichever way it takes", async () => {
  await startKeys(bus);
  await requests.invoke("keys:save", { apiKey: KEY });
  // A list instead of a string fails the schema, which takes the key through the error path.
  await expect(requests.invoke("keys:save", { apiKey: [KEY] })).rejects.toThrow("Validation failed");

  // On any other bus requests come without the bridge, and are logged instead of published.
  await startKeys({ publish: () => {}, subscribe: () => () => {} });
  // Same request as before, now on the path that logs.
  await requests.invoke("keys:save", { apiKey: KEY });

  // Here the key is an answer typed in by a person, carried in an event's data.
  const answer = { requestId: "r1", response: { inputValue: KEY } };
  const type = HITLEventType.REQUEST_RESPONDED;
  bus.publish(createBusEvent({ type, category: "HITL", severity: "info", data: answer }));

  // Kept in a variable because the cleaned text itself must turn up in the files.
  const refusal = sanitizeErrorText(`Incorrect API key provided: ${KEY}`);
  OTelLoggerFactory.getLogger("kestrune.keys").error("The provider refused", { error: refusal });

  await eventLog.flush();
  await OTelLoggerFactory.getInstance().cleanup();
  // Reads hidden files too, so the lists of log files are searched along with the logs.
  const written = readdirSync(folder).map((file) => readFileSync(join(folder, file), "utf8"));
  const text = written.join("\n");
  // Proves that the failed request, the logged request and the refusal were really written.
  // Without this, empty files would pass the last check.
  for (const trace of ["ipc:async:task:failed", "[IPC] keys:save started", refusal]) {
    expect(text).toContain(trace);
  }
  expect(text).not.toContain(KEY);
});
