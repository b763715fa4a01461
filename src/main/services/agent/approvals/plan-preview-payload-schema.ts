import { z } from "zod";
import type { PlanPreviewPayload } from "../../../../../shared/actions/plan-preview.ts";
import { limitSerializedSize } from "./limit-serialized-size.ts";

const Confidence = z.enum(["low", "medium", "high"]);

const PlanStepSchema = z.object({
  actionId: z.string(),
  inputs: z.unknown().superRefine(limitSerializedSize("PlanStep.inputs")).optional(),
  estimatedCost: z.number().optional(),
  affectsBlockCount: z.number().optional(),
  confidence: Confidence.optional(),
});

export const PlanPreviewPayloadSchema: z.ZodType<PlanPreviewPayload> = z.object({
  plan: z.object({
    steps: z.array(PlanStepSchema),
    totalCostEstimate: z.number(),
    affectsBlockCount: z.number(),
    confidence: Confidence,
  }),
  runId: z.string(),
  actionId: z.string(),
  hasCompensation: z.boolean(),
  resolvedBlockIds: z.array(z.int().nonnegative()).readonly(),
});
