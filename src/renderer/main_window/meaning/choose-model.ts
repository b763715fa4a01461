import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import { ask } from "../bridge/ask.ts";
import { askOlder } from "../bridge/ask-older.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { explainModelFile } from "../settings/model-files/explain-model-file.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import type { CloudService } from "./cloud-services.ts";
import { tellTrouble } from "./explain-trouble.ts";

type Provider = CloudService["id"] | "local-llama";

const ON = "embedding-enabled";
const LOCAL = "local-embedding-enabled";

/** Has a sentence read, and fails with what is wrong in the user's words. Answers how long it took. */
export async function tryModel(model: Provider, apiKey?: string): Promise<number> {
  const trial = await askForTrial(model, apiKey);
  if (trial.ok) return trial.durationMs;
  throw new Error(tellTrouble(trial.trouble, model));
}

async function checkKey(service: CloudService["id"], apiKey: string | undefined): Promise<void> {
  const trial = await askForTrial(service, apiKey);
  // Who takes no more texts for now has accepted the key.
  if (!trial.ok && trial.trouble !== "texts-limited") throw new Error(tellTrouble(trial.trouble, service));
}

const askForTrial = (model: Provider, apiKey: string | undefined) =>
  ask(EmbeddingIpcChannel.TRY_MODEL, { model, apiKey });

/** Whether the user still waits for it. */
type IsWanted = () => boolean;

/** Takes a service once it has accepted the key. Without a key, the stored one is used. False when the user thinks better of it. */
export async function takeService(
  userId: string,
  { id }: CloudService,
  key: string,
  isWanted: IsWanted,
): Promise<boolean> {
  if (!(await unlockSecrets()) || !isWanted()) return false;
  await checkKey(id, key || undefined);
  if (!isWanted()) return false;
  if (key) {
    await askOlder(SettingsLegacyIpcChannel.SET_TOKEN, { service: id, token: key, userInitiated: true });
  }
  await ask(EmbeddingIpcChannel.CHOOSE_SERVICE, { service: id });
  await setFlag(userId, LOCAL, false);
  await setFlag(userId, ON, true);
  await lookAgain();
  return true;
}

/** Lets the user choose a model file. Answers its path, or nothing when none was chosen. */
export async function chooseModelFile(userId: string): Promise<string | undefined> {
  const choice = await ask(FilesystemIpcChannel.SELECT_AND_SAVE_EMBEDDING_MODEL, { userId });
  if (!choice.ok) {
    if (choice.error) throw new Error(explainRefusal(choice.error));
    return undefined;
  }
  // It tells of the last one.
  await ask(FilesystemIpcChannel.CLEAR_EMBEDDING_STATUS);
  return choice.path;
}

/** Takes the chosen file once it has read a sentence. False when the user thinks better of it. */
export async function takeLocalModel(userId: string, isWanted: IsWanted): Promise<boolean> {
  await tryModel("local-llama");
  if (!isWanted()) return false;
  await setFlag(userId, LOCAL, true);
  // Whoever gives up the model later doesn't want texts to be sent to the last service instead.
  await ask(EmbeddingIpcChannel.CHOOSE_SERVICE, { service: null });
  await setFlag(userId, ON, true);
  await lookAgain();
  return true;
}

export async function switchOff(userId: string): Promise<void> {
  await setFlag(userId, ON, false);
  await ask(FilesystemIpcChannel.CLEAR_EMBEDDING_STATUS);
  await lookAgain();
}

async function setFlag(userId: string, flag: string, value: boolean): Promise<void> {
  await ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value });
}

const lookAgain = () =>
  queryClient.invalidateQueries({
    predicate: ({ queryKey: [family, , matter] }) =>
      family === QueryFamily.CONTENT && matter === "embedding-coverage",
  });

function explainRefusal(reason: string): string {
  const isOtherModel = reason === "the model gives no embeddings";
  return isOtherModel ? tellTrouble("model-unusable", "local-llama") : explainModelFile(reason);
}
