import { isRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

const DIMENSIONS = [
  { subject: "datastore", list: "datastoreIds", fields: ["datastoreId", "datastore_id"] },
  { subject: "datasource", list: "datasourceIds", fields: ["datasourceId", "datasource_id"] },
] as const;

/** Keeps an agent to the datastores and datasources that its conversation is locked to. */
export class ScopeCompliancePolicy implements ToolSecurityPolicy {
  readonly id = "scope-compliance";
  readonly name = "Scope Compliance Policy";
  readonly description = "Validates tool inputs against the thread scope lock";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.policy.scope-compliance");

  async check(
    toolId: string,
    input: unknown,
    { actorType, scopeLock }: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    if (actorType !== "agent" || !scopeLock || !isRecord(input)) return { allowed: true };
    for (const { subject, list, fields } of DIMENSIONS) {
      const allowedIds = scopeLock[list] ?? [];
      const requested = findId(input, fields) ?? findId(input.scope, fields);
      if (allowedIds.length === 0 || requested === undefined || allowedIds.includes(requested)) continue;
      const reason = `Tool "${toolId}" requested ${subject} "${requested}" outside scope lock`;
      this.#logger.warn("Scope compliance violation", { toolId, reason });
      return { allowed: false, reason, policyId: this.id };
    }
    return { allowed: true };
  }
}

/** A lock has its ids as texts, a model may write them as numbers. */
function findId(container: unknown, fields: readonly string[]): string | undefined {
  if (!isRecord(container)) return undefined;
  const values = fields.map((field) => container[field]);
  return values.map((value) => (typeof value === "number" ? String(value) : value)).find(isFilledText);
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
