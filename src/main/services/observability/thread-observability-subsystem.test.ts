import { expect, it, onTestFinished, vi } from "vitest";
import { ObservabilityIpcChannel } from "../../../../shared/channels/observability.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { openThreadRecords } from "./testing/open-thread-records.ts";
import { ThreadObservabilitySubsystem } from "./thread-observability-subsystem.ts";

it("answers the window's questions about a conversation", async () => {
  vi.stubEnv("TEST_HARNESS", "true");
  const { addRun, paths } = await openThreadRecords();
  await addRun("asked", { calls: [{ cost: 0.5, tools: { search: null } }] });
  const subsystem = new ThreadObservabilitySubsystem(new CentralEventBus(), paths);
  await subsystem.initialize();
  onTestFinished(() => subsystem.cleanup());
  const ask = (channel: string, request: object = { threadId: "t" }) =>
    subsystem.handleIpcRequest(channel, request);
  const { QUICK_STATS, DASHBOARD, CITATION_MAP, ACTIVITY_FEED } = ObservabilityIpcChannel;
  expect(await ask(QUICK_STATS)).toMatchObject({ success: true, data: { estimatedCostUsd: 0.5 } });
  subsystem.closeDatabases();
  expect(await ask(DASHBOARD)).toMatchObject({ data: { threadTitle: "Herbs" } });
  expect(await ask(CITATION_MAP)).toMatchObject({ success: true });
  expect(await ask(ACTIVITY_FEED)).toMatchObject({ data: { totalCount: 2 } });
});
