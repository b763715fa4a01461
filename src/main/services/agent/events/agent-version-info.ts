import { createHash } from "node:crypto";

/** By these the runs of an agent are compared. */
export interface AgentVersionInfo {
  readonly agentVersion: string;
  readonly promptVersion: string;
  readonly toolsetVersion: string;
  readonly releaseSha: string;
}

export interface RunRefs extends AgentVersionInfo {
  /** "live" for an ordinary run. */
  readonly runMode: string;
  /** The conversation that it answers in. */
  readonly threadId?: string | undefined;
}

interface VersionedAgent {
  readonly agentVersion: string;
  /** The whole prompt, however long. */
  readonly systemPrompt: string;
  readonly tools: readonly { readonly id: string; readonly schemaHash: string }[];
}

/** What the application calls itself where it runs from its sources. */
const UNRELEASED = "dev";

export function computeAgentVersionInfo({
  agentVersion,
  systemPrompt,
  tools,
}: VersionedAgent): AgentVersionInfo {
  const shapes = tools.map(({ id, schemaHash }) => JSON.stringify([id, schemaHash])).sort();
  return {
    agentVersion,
    promptVersion: sha256(systemPrompt),
    toolsetVersion: sha256(`[${shapes.join()}]`),
    releaseSha: process.env.KESTRUNE_RELEASE_SHA || UNRELEASED,
  };
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
