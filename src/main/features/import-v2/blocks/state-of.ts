import type { ImportEffect } from "../framework/import-effect.ts";

/** A state that the journal holds of something that an import changed. */
export function stateOf(effect: ImportEffect, which: "previousState" | "newState"): Record<string, unknown> {
  const text = effect[which];
  if (!text) throw new Error(`Cannot rollback ${effect.effectType} without ${which}: ${effect.targetId}`);
  return JSON.parse(text);
}
