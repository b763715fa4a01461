import type { ManagedRuntimeLaunchInput } from "./managed-runtime-launch-input.ts";

/** Equal for launches that come to the same server. */
export function managedRuntimeLaunchKey(input: ManagedRuntimeLaunchInput): string {
  const { artifact, verification, policy, readinessTimeoutMs = null, shutdownTimeoutMs = null } = input;
  const { id, version, backend, supportedFlags } = artifact;
  return JSON.stringify({
    artifact: { id, version, backend, supportedFlags: [...supportedFlags].sort() },
    verification: verification.ok
      ? { ok: true, executablePath: verification.executablePath, sha256: verification.sha256 }
      : { ok: false, artifactId: verification.artifactId, reason: verification.reason },
    policy: {
      selectedModelId: policy.selectedModelId,
      modelPath: policy.modelPath,
      modelClass: policy.modelClass,
      artifactBackend: policy.artifactBackend,
      contextTokens: policy.contextTokens,
      maxOutputTokens: policy.maxOutputTokens,
      parallelSlots: policy.parallelSlots,
      queueDepth: policy.queueDepth,
      queueWaitTimeoutMs: policy.queueWaitTimeoutMs,
      requestTimeoutMs: policy.requestTimeoutMs,
      streamIdleTimeoutMs: policy.streamIdleTimeoutMs,
      modelLoadTimeoutMs: policy.modelLoadTimeoutMs,
      backendArgs: policy.backendArgs,
      capabilities: policy.capabilities,
    },
    readinessTimeoutMs,
    shutdownTimeoutMs,
  });
}
