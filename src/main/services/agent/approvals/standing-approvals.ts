import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type AutonomyMemory, AutonomyMemorySchema } from "../../../database/context/autonomy-memory.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import type { RememberedApproval } from "./hitl-manager.ts";

const GrantSchema = AutonomyMemorySchema.valueType;

/** What people have allowed an agent for good: each one action, which it may do again without asking. */
export class StandingApprovals {
  readonly #openActors: () => QueryConnection;
  readonly #refreshAgent: (agentId: string) => Promise<void>;

  /** An agent that is ready to run has to learn of each change. */
  constructor(openActors: () => QueryConnection, refreshAgent: (agentId: string) => Promise<void>) {
    this.#openActors = openActors;
    this.#refreshAgent = refreshAgent;
  }

  /** Only a project's agent remembers: whatever it may do ends with its project. */
  async remember({ actionId, sideEffectClass, actor }: RememberedApproval): Promise<void> {
    if (!parseProjectAgentId(actor.id)) return;
    const grant = { sideEffectClass, grantedAt: Date.now() };
    await this.#change(actor.id, (grants) => ({ ...grants, [actionId]: grant }));
  }

  /** From now on the agent asks again. */
  async takeBack(agentId: string, actionId: string): Promise<void> {
    await this.#change(agentId, ({ [actionId]: _grant, ...others }) => others);
  }

  async #change(agentId: string, change: (grants: AutonomyMemory) => AutonomyMemory): Promise<void> {
    await writeWithoutStalling(this.#openActors, (actors) => {
      const grants = readStandingApprovals(actors, agentId);
      if (!grants) throw new Error(`Agent row not found for '${agentId}'`);
      const changed = change(grants);
      actors.run(
        "UPDATE agents SET autonomy_memory = ?, updated_at = ? WHERE id = ?",
        Object.keys(changed).length > 0 ? JSON.stringify(changed) : null,
        Date.now(),
        agentId,
      );
    });
    await this.#refreshAgent(agentId);
  }
}

/** Nothing for an unknown agent. A damaged grant allows nothing, and takes no other with it. */
export function readStandingApprovals(actors: QueryConnection, agentId: string): AutonomyMemory | undefined {
  const sql = "SELECT autonomy_memory AS grants FROM agents WHERE id = ?";
  const row = actors.get<{ grants: string | null }>(sql, agentId);
  if (!row) return undefined;
  const stored = Object.entries(parseRecord(row.grants) ?? {});
  return Object.fromEntries(
    stored.flatMap(([actionId, grant]) => {
      const { data } = GrantSchema.safeParse(grant);
      return data ? [[actionId, data]] : [];
    }),
  );
}
