/*
 * Makes the rules that a registry can turn to where a format has no enabled rule for an
 * annotation. Both kinds join the children unchanged; they differ in the loss they declare and in
 * the note they leave.
 */
import type { TransformRule } from "./transform-rule.ts";

/**
 * The asterisk is no pattern to the registry, which finds fallbacks by format alone. The shared
 * group lets a config switch them off together.
 */
const FALLBACK = { annotationType: "*", groups: ["fallback"], enabledByDefault: true, priority: -1000 };

/** @uncalled For formats that understand the marks of all others. None of ours does. */
export function createPassthroughFallback(targetFormat: string): TransformRule {
  return {
    ...FALLBACK,
    id: `passthrough-${targetFormat}`,
    targetFormat,
    lossiness: "LOSSLESS",
    lossinessScore: 0,
    reversibility: "PERFECT",
    description: `Default passthrough for ${targetFormat} - joins children without modification`,
    transform: ({ type }, children) => ({
      output: children.join(""),
      metadata: {
        originalAnnotationType: type,
        lossinessNotes: `No specific rule for ${type} → ${targetFormat}; content passed through`,
      },
    }),
  };
}

export function createStrippingFallback(targetFormat: string): TransformRule {
  return {
    ...FALLBACK,
    id: `stripping-${targetFormat}`,
    targetFormat,
    lossiness: "MODERATE",
    lossinessScore: 0.4,
    reversibility: "PARTIAL",
    recoveryHint: "Annotation structure was stripped, only text content remains",
    description: `Stripping fallback for ${targetFormat} - removes annotation, keeps text`,
    // Of the annotation itself only the type survives, in the metadata; its attributes are not
    // passed on.
    transform: ({ type }, children) => ({
      output: children.join(""),
      metadata: {
        originalAnnotationType: type,
        lossinessNotes: `Annotation ${type} stripped for ${targetFormat}`,
      },
    }),
  };
}
