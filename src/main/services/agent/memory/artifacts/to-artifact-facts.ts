import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";

/** These name a tool, or the form of what it was given and gave back. */
const FACTS: readonly string[] = ["toolName", "toolCallId", "argsSummary", "resultSummary"];

/**
 * An artifact as agents hear of it. What tools found can come from sources that are closed by now, and what was said in
 * other conversations is none of theirs.
 */
export function toArtifactFacts({ title, details, ...artifact }: ThreadArtifact): ThreadArtifact {
  const { kind } = artifact;
  const facts = Object.entries(details).filter(
    ([name, value]) => FACTS.includes(name) || typeof value === "number" || typeof value === "boolean",
  );
  return {
    ...artifact,
    title: kind === "tool_call" ? title : kind,
    summary: null,
    actions: [],
    details: Object.fromEntries(facts),
  };
}
