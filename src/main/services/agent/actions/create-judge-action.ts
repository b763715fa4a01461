import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { parseEventStoreRow } from "../../event-store/parse-event-store-row.ts";
import { restorePayloads } from "../../event-store/restore-payloads.ts";
import { EVENT_STORE_DATABASE } from "../../event-store/start-event-store.ts";
import {
  createAgentEvalJudgeAction,
  type JudgeParts,
} from "../../observability/judge/create-agent-eval-judge-action.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import { openExpenses } from "../usage/open-expenses.ts";
import type { SubsystemActionParts } from "./list-subsystem-actions.ts";

type JudgeActionParts = Pick<SubsystemActionParts, "dbInfra" | "getRegistry" | "host" | "attachments">;

/** These hold the question and the answer, of any length. */
const WITH_TEXTS: readonly string[] = [
  AgentRunEventType.EXECUTION_STARTED,
  AgentRunEventType.EXECUTION_COMPLETED,
  AgentRunEventType.STREAM_ABORTED,
];

/** Has the user's models grade what agents have answered. */
export function createJudgeAction(parts: JudgeActionParts): ActionDefinition {
  const openJudge = async () => {
    const { JudgeModelCaller } = await import("../../observability/judge/judge-model-caller.ts");
    return new JudgeModelCaller({
      getProviderManager: async () => (await parts.getRegistry()).getProviderManager(),
      expenses: openExpenses(createSystemDatabaseAPI()),
      actor: { type: "agent", id: DEFAULT_AGENT_ID },
    });
  };
  return createAgentEvalJudgeAction({
    store: { getEventsByCorrelationDto: (runId) => readEvents(parts.dbInfra, runId) },
    caller: {
      call: async (call) => (await openJudge()).call(call),
      describeModel: async (modelId) => (await openJudge()).describeModel(modelId),
    },
    findOwnConversation: (runId, invocation) => findOwnConversation(parts, runId, invocation),
  });
}

async function findOwnConversation(
  { attachments, host }: JudgeActionParts,
  runId: string,
  invocation: ActionInvocationContext,
): Promise<string | undefined> {
  const threadId = attachments.runScopes.find(invocation)?.threadId;
  if (threadId === undefined) return undefined;
  const { StepJournalStore } = await import("../memory/journal/step-journal-store.ts");
  const run = await new StepJournalStore(await host.openMemory()).getRun(runId);
  return run?.threadId === threadId ? (await (await host.openThreads()).get(threadId))?.title : undefined;
}

function readEvents(
  { connectionManager }: JudgeActionParts["dbInfra"],
  runId: string,
): ReturnType<JudgeParts["store"]["getEventsByCorrelationDto"]> {
  const connection = connectionManager.getRawConnection(EVENT_STORE_DATABASE);
  const blobReader = new EventBlobReader(connection);
  const events = new EventStoreReader(connection).getEventsByCorrelation(runId).map(parseEventStoreRow);
  return events.flatMap((event) =>
    WITH_TEXTS.includes(event.type) ? restorePayloads([event], blobReader) : event,
  );
}
