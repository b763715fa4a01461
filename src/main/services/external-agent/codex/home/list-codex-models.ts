/*
 * Asks a short-lived Codex process for its models and brings the answer, whose shape varies, into
 * one list of ids and display names.
 */
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { ExternalLiveModel } from "../../runtime/external-runtime-adapter.ts";
import { askCodex, type CodexRuntimeOptions, prepareCodexLaunch } from "./open-codex-client.ts";
import { resolveCodexExecutable } from "./resolve-codex-executable.ts";

/** None where the program is missing. Whatever else goes wrong is thrown. */
export async function listCodexModels(
  instance: ProviderInstance,
  options: CodexRuntimeOptions = {},
): Promise<readonly ExternalLiveModel[]> {
  const { inheritedEnv, processAdapter } = options;
  const { found, executablePath } = await resolveCodexExecutable(instance, { inheritedEnv });
  if (!found) return [];
  const launch = await prepareCodexLaunch(instance, options);
  const answer = await askCodex(executablePath, launch, processAdapter, async (client) => {
    await client.initialize({ experimentalApi: true });
    return client.listModels({ limit: 200, includeHidden: false });
  });
  return normalizeCodexModelList(answer);
}

/** The program's versions call the same things differently. */
export function normalizeCodexModelList(answer: unknown): ExternalLiveModel[] {
  // Takes the first of the three members that is a list, or the answer itself if it is no record.
  // Anything else ends as an empty list.
  const entries = isRecord(answer) ? [answer.data, answer.models, answer.items].find(Array.isArray) : answer;
  const models = new Map<string, ExternalLiveModel>();
  for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
    const id = firstText(entry, "id", "value", "model", "slug", "name");
    // The first entry with an id wins: after { id: "a" }, a later { model: "a" } is dropped.
    if (!id || models.has(id)) continue;
    const displayName = firstText(entry, "displayName", "display_name", "label");
    // Without a name the member is left out altogether, not set to undefined.
    models.set(id, { id, ...(displayName && { displayName }) });
  }
  return [...models.values()];
}

/**
 * The order of the keys decides, and empty texts are passed over: { id: "", slug: "b" } gives "b".
 */
function firstText(entry: PlainRecord, ...keys: readonly string[]): string | undefined {
  return keys
    .map((key) => entry[key])
    .find((value): value is string => typeof value === "string" && value !== "");
}
