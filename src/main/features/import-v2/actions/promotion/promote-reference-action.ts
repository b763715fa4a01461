import { z } from "zod";
import { MCP_WRITE_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition } from "../../../../services/action-registry/action-definition.ts";
import type { ImportStarter } from "../../orchestration/import-v2-subsystem.ts";
import type { PromoteRequest, PromoteResult } from "./run-promote-reference.ts";

const PromoteRequestSchema = z.object({ blockId: z.string().min(1), datasource: z.string().optional() });

const PromoteResultSchema = z.discriminatedUnion("accepted", [
  z.object({
    accepted: z.literal(true),
    importId: z.string(),
    message: z.string(),
    datastoreGuid: z.string(),
    uri: z.string(),
    datasource: z.string(),
  }),
  z.object({ accepted: z.literal(false), importId: z.string(), message: z.string(), errorCode: z.string() }),
]);

export const PROMOTE_REFERENCE_ACTION_ID = "filesystem.promoteReference";

export function buildPromoteReferenceAction(
  imports: ImportStarter,
): ActionDefinition<PromoteRequest, PromoteResult> {
  return {
    id: PROMOTE_REFERENCE_ACTION_ID,
    name: "Import Reference as Its Own Source",
    description:
      "Promote a referenced record-set file (e.g. calendar, contacts, or chat export) into its own datastore by starting a separate import.",
    forPeople: {
      name: "Import a file that an entry refers to",
      purpose: "Make a source of its own from a file that an entry refers to",
      deed: "File imported",
    },
    domain: "filesystem",
    hitl: { agent: "required" },
    vaultScoped: true,
    longRunning: true,
    tags: ["data-ingestion"],
    ...MCP_WRITE_PRESET,
    inputSchema: PromoteRequestSchema,
    outputSchema: PromoteResultSchema,
    async execute(input, invocation) {
      const { handlePromoteReference } = await import("./handle-promote-reference.ts");
      return handlePromoteReference(input, invocation, imports);
    },
    async buildApprovalPayload(input, invocation) {
      const { describePromotion } = await import("./handle-promote-reference.ts");
      return describePromotion(input, invocation);
    },
  };
}
