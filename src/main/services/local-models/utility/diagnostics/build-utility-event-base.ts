import type { UtilityCompatibility } from "../evaluate-utility-compatibility.ts";
import type { UtilityRun } from "./local-utility-diagnostics-publisher.ts";

/** What every event of a request tells. By its `refs` the event is found again. */
export function buildUtilityEventBase(
  { requestId, taskKind, priority, output, trace = {} }: UtilityRun,
  compatibility?: UtilityCompatibility | null,
) {
  const { runId, executionId, invocationId, actionId, actorId, vaultId, surface } = trace;
  const { modelFamily, runtimeBackend, promptFamily, outputParser: outputParserId } = compatibility ?? {};
  const origin = present({ runId, executionId, invocationId, actionId });
  const model = present({ modelFamily, runtimeBackend, promptFamily, outputParserId });
  const schemaName = output.kind === "json_object" ? output.schemaName : undefined;
  return {
    requestId,
    taskKind,
    priority,
    ...origin,
    ...present({ actorId, vaultId, surface }),
    ...model,
    outputShape: output.kind,
    ...present({ schemaName }),
    refs: { ...origin, requestId, taskKind, ...model },
  };
}

function present(fields: Readonly<Record<string, string | undefined>>): Record<string, string> {
  return Object.fromEntries(Object.entries(fields).filter((field): field is [string, string] => !!field[1]));
}
