import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";

/** In the order in which things happened, each once. The journal tells more about a tool call than its other record. */
export function finalizeThreadArtifacts(artifacts: readonly ThreadArtifact[]): ThreadArtifact[] {
  const journaledCalls = new Set(artifacts.map(({ details }) => details.toolCallId));
  const isJournaled = ({ kind, source, details }: ThreadArtifact) =>
    kind === "tool_call" && details.toolCallId === undefined && journaledCalls.has(source.id);
  const byId = new Map(
    artifacts.filter((artifact) => !isJournaled(artifact)).map((artifact) => [artifact.id, artifact]),
  );
  return [...byId.values()].sort((one, other) => Date.parse(one.occurredAt) - Date.parse(other.occurredAt));
}
