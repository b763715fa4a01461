/*
 * Decides whether an action is open on the surface that it is called from, and turns a denial into
 * the reason that is recorded. The checks run from the surface itself to the list that applies to
 * the action. The first that fails gives the denial.
 */
import { ACTION_SURFACES, type ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { DecisionReason } from "../policy-decision.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";

/** The surfaces on which each action is open during one run. */
export type SurfaceSnapshot = ReadonlyMap<string, readonly ActionSurface[]>;

export type SurfaceDenial =
  "missing-surface" | "unknown-surface" | "no-snapshot-entry" | "no-effective-surfaces" | "surface-blocked";

export type SurfaceVerdict =
  { readonly action: "allow" } | { readonly action: "deny"; readonly reason: SurfaceDenial };

interface SurfaceQuestion {
  readonly action: Pick<PreparedActionDefinition, "id" | "surfaces">;
  readonly surface?: ActionSurface;
  readonly snapshot?: SurfaceSnapshot;
}

export function evaluateSurfaceGate({ action, surface, snapshot }: SurfaceQuestion): SurfaceVerdict {
  if (!surface) return deny("missing-surface");
  if (!ACTION_SURFACES.includes(surface)) return deny("unknown-surface");
  // Nothing keeps the application from its own actions.
  if (surface === "internal") return { action: "allow" };
  // A snapshot replaces the action's own surfaces altogether. An action that it doesn't name is
  // denied, even if its definition lists the surface.
  const effective = snapshot ? snapshot.get(action.id) : action.surfaces;
  if (!effective) return deny("no-snapshot-entry");
  if (effective.length === 0) return deny("no-effective-surfaces");
  return effective.includes(surface) ? { action: "allow" } : deny("surface-blocked");
}

/**
 * Three denials come out as "surface-blocked" here: no entry, no surfaces and a surface that isn't
 * listed. For a missing entry the list is left empty, whatever the caller passes.
 */
export function toSurfaceDecisionReason(
  reason: SurfaceDenial,
  surface: string | undefined,
  effectiveSurfaces: readonly ActionSurface[],
): DecisionReason {
  if (reason === "missing-surface") return { kind: reason };
  if (reason === "unknown-surface") return { kind: reason, details: { received: surface ?? "" } };
  return {
    kind: "surface-blocked",
    details: {
      invocationSurface: surface ?? "",
      effectiveSurfaces: reason === "no-snapshot-entry" ? [] : [...effectiveSurfaces],
    },
  };
}

function deny(reason: SurfaceDenial): SurfaceVerdict {
  return { action: "deny", reason };
}
