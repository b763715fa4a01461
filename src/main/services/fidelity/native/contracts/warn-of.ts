import type { NativeCaveat } from "../../../../../../shared/fidelity/native-evaluation.ts";

/** Says what an importer came across, if there was any of it. */
export function warnOf(
  code: string,
  message: string,
  details: Readonly<Record<string, number>>,
  severity: NativeCaveat["severity"] = "limits_trust",
): NativeCaveat[] {
  return Object.values(details).some((count) => count > 0) ? [{ code, severity, message, details }] : [];
}
