import type { ManagedRuntimeResourcePolicy } from "./managed-runtime-launch-input.ts";

export type LlamaServerLaunch = Pick<
  ManagedRuntimeResourcePolicy,
  "modelPath" | "selectedModelId" | "contextTokens" | "maxOutputTokens" | "parallelSlots" | "backendArgs"
> & { readonly serverHost: string };

export function buildLlamaServerArgs(
  launch: LlamaServerLaunch,
  reservation: { readonly port: number },
): string[] {
  return [
    "--host",
    launch.serverHost,
    "--port",
    String(reservation.port),
    "--model",
    launch.modelPath,
    "--alias",
    launch.selectedModelId,
    "--ctx-size",
    String(launch.contextTokens),
    "--n-predict",
    String(launch.maxOutputTokens),
    "--parallel",
    String(launch.parallelSlots),
    ...launch.backendArgs,
  ];
}
