/*
 * Looks up named profiles and folds their configs into a base config. Unknown names are handed
 * back instead of raising an error, so that the caller can decide what to do about them.
 */
import type { TransformConfig } from "./transform-rule.ts";

/** A named choice of rules. */
export interface ExportProfile {
  readonly config: TransformConfig;
}

export const EXPORT_PROFILES: Readonly<Record<string, ExportProfile>> = {
  "plain-text": { config: { disableGroups: ["formatting"] } },
  "without-media": { config: { disableGroups: ["media"] } },
  "without-reasoning": { config: { disableGroups: ["reasoning"] } },
};

/** Splits the chosen names into their profiles and those that nobody knows. */
export function resolveExportProfiles(names: readonly string[] = []) {
  // Only own keys count, so that a name like "toString" is unknown.
  const isKnown = (name: string) => Object.hasOwn(EXPORT_PROFILES, name);
  return {
    profiles: names.filter(isKnown).map((name) => EXPORT_PROFILES[name]!),
    unknown: names.filter((name) => !isKnown(name)),
  };
}

/** Later profiles win. */
export function mergeProfileConfigs(
  base: TransformConfig,
  profiles: readonly ExportProfile[],
): TransformConfig {
  const configs = profiles.map(({ config }) => config);
  // Everything is assigned to a fresh object, so that neither the base nor the shared profiles are
  // changed.
  const ruleOverrides = Object.assign(
    {},
    base.ruleOverrides,
    ...configs.map((config) => config.ruleOverrides),
  );
  // Groups are united, not replaced: ["a", "b"] and ["b", "c"] give ["a", "b", "c"]. If there are
  // none, the key is left out.
  const merge = (key: "enableGroups" | "disableGroups") => {
    const groups = [...(base[key] ?? [])];
    for (const group of configs.flatMap((config) => config[key] ?? [])) {
      if (!groups.includes(group)) groups.push(group);
    }
    return groups.length > 0 ? { [key]: groups } : {};
  };
  return {
    ...merge("enableGroups"),
    ...merge("disableGroups"),
    ...(Object.keys(ruleOverrides).length > 0 && { ruleOverrides }),
  };
}
