import { basename } from "node:path";
import type { ManagedRuntimeResourcePolicy } from "./managed-runtime-launch-input.ts";

export type ManagedRuntimeResourcePolicyView = Omit<
  ManagedRuntimeResourcePolicy,
  "modelPath" | "artifactBackend" | "backendArgs"
> & { readonly modelPathBasename: string };

/** What anybody may see of a policy: neither where the user keeps the model nor arguments that may hold a secret. */
export function toResourcePolicyDiagnostics({
  modelPath,
  artifactBackend: _artifactBackend,
  backendArgs: _backendArgs,
  ...rest
}: ManagedRuntimeResourcePolicy): ManagedRuntimeResourcePolicyView {
  return { ...rest, modelPathBasename: basename(modelPath) };
}
