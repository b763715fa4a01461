/*
 * Starts the subsystem on databases holding one recorded run and puts a question to each of its
 * four channels.
 */
import { expect, it } from "vitest";
import { ObservabilityIpcChannel } from "../../../../shared/channels/observability.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { openThreadRecords } from "./testing/open-thread-records.ts";
import { ThreadObservabilitySubsystem } from "./thread-observability-subsystem.ts";

it("answers the window's questions about a conversation", async () => {
  const { addRun, paths } = await openThreadRecords();
  // This is the only run, so its cost of 0.5 is the whole estimate expected below.
  await addRun("asked", { calls: [{ cost: 0.5, tools: { search: null } }] });
  const started = await startSubsystem((eventBus) => new ThreadObservabilitySubsystem(eventBus, paths));
  const ask = (channel: string) => started.ask(channel, { threadId: "t" });
  const { QUICK_STATS, DASHBOARD, CITATION_MAP, ACTIVITY_FEED } = ObservabilityIpcChannel;
  expect(await ask(QUICK_STATS)).toMatchObject({ estimatedCostUsd: 0.5 });
  // Closing between two questions shows that the later ones are still answered, from databases
  // opened again.
  started.subsystem.closeDatabases();
  expect(await ask(DASHBOARD)).toMatchObject({ threadTitle: "Herbs" });
  expect(await ask(CITATION_MAP)).toBeUndefined();
  expect(await ask(ACTIVITY_FEED)).toMatchObject({ totalCount: 2 });
});
