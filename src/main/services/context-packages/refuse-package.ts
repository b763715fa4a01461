import type { ContextPackageRefusal } from "../../../../shared/context-packages/package-results.ts";

export function refusePackage(error: ContextPackageRefusal["error"], message: string): ContextPackageRefusal {
  return { success: false, error, message };
}

export const PACKAGE_NOT_FOUND = refusePackage("package-not-found", "Context package was not found.");
