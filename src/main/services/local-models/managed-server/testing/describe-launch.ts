import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type {
  ManagedRuntimeLaunchInput,
  ManagedRuntimeResourcePolicy,
} from "../managed-runtime-launch-input.ts";

/** Describes a start of the program beside this file. The folder takes what makes it one that can be executed. */
export function describeLaunch(
  folder: string,
  policy: Partial<ManagedRuntimeResourcePolicy> = {},
  rest: Partial<ManagedRuntimeLaunchInput> = {},
): ManagedRuntimeLaunchInput {
  const executablePath = join(folder, "llama-server");
  const script = join(import.meta.dirname, "llama-server.ts");
  writeFileSync(executablePath, `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`, { mode: 0o755 });
  return {
    artifact: { id: "llama-cpu", version: "b1", backend: "cpu", supportedFlags: ["--parallel", "--api-key"] },
    verification: { ok: true, executablePath, sha256: "0" },
    policy: {
      selectedModelId: "qwen3-8b",
      modelPath: join(folder, "private/qwen3-8b.gguf"),
      modelClass: "small",
      artifactBackend: "cpu",
      contextTokens: 8192,
      maxOutputTokens: 1024,
      parallelSlots: 1,
      queueDepth: 4,
      queueWaitTimeoutMs: 10_000,
      requestTimeoutMs: 10_000,
      modelLoadTimeoutMs: 15_000,
      backendArgs: [],
      capabilities: ["freeform", "tools"],
      overridesApplied: [],
      warnings: [],
      ...policy,
    },
    ...rest,
  };
}
