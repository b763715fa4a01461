import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";

const InputSchema = z.object({ blockIds: z.array(z.int().positive()) });
const ResultSchema = z.object({ reverted: z.int(), failed: z.int() });

export interface RevertReparseHandler {
  revert(input: z.output<typeof InputSchema>): Promise<z.input<typeof ResultSchema>>;
}

/** What was there before is not kept. The user can go back in the datastore's history instead. */
export const REVERTS_NO_REPARSE: RevertReparseHandler = {
  revert: async ({ blockIds }) => ({ reverted: 0, failed: blockIds.length }),
};

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.revert-reparse");

export function createRevertReparseAction({
  handler,
}: {
  readonly handler: RevertReparseHandler;
}): ActionDefinition {
  return defineAction({
    id: "vault.revertReparse",
    name: "Revert Reparse",
    description:
      "Compensation action that reverses a prior vault.reparseBlocks dispatch. Only invocable by CompensationRunner (surface: internal).",
    domain: "vault",
    surfaces: ["internal"],
    agentExposable: false,
    sideEffectClass: "destructive",
    trustLevel: "trusted",
    isCompensation: true,
    idempotent: true,
    requiresApproval: true,
    compensation: null,
    tags: ["compensation", "reparse", "revert"],
    inputSchema: InputSchema,
    outputSchema: ResultSchema,
    execute: async (input) => {
      logger.info("vault.revertReparse: invoking handler", { blockCount: input.blockIds.length });
      const { reverted, failed } = await handler.revert(input);
      logger.info("vault.revertReparse: handler completed", { reverted, failed });
      if (reverted === 0 && failed > 0) {
        throw new Error(`vault.revertReparse: all ${failed} block(s) failed to revert`);
      }
      return { reverted, failed };
    },
  });
}
