/*
 * Builds the parts that embed a vault's texts, connects them to the event bus and returns an
 * operation and a runner that work on the same instances. Events reach the embedder, which is told
 * to begin, to catch up, or that a key was entered or texts were derived. The runner reports back
 * to it when a job is finalized. Everything that is subscribed here is undone by the one function
 * handed to stopAtEnd.
 */
import { z } from "zod";
import { AugmentationEventType } from "../../../../../shared/channels/augmentation.ts";
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { EmbeddingEventType } from "../../../../../shared/channels/embeddings.ts";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { SecretEventType } from "../../../../../shared/channels/secrets.ts";
import { SettingsEventType } from "../../../../../shared/channels/settings.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type {
  AugmentationHost,
  OfferedOperation,
} from "../../augmentation/operations/augmentation-operation.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { geminiAllowances } from "../providers/gemini-allowance.ts";
import { embeddingSecretAccess } from "../query/embedding-secret-access.ts";
import { EmbeddingRunner } from "../runner/embedding-runner.ts";
import { EmbeddingJobs } from "./embedding-jobs.ts";
import { EmbeddingModelChoice } from "./embedding-model-choice.ts";
import { EmbeddingOperation } from "./embedding-operation.ts";
import { embeddingTrouble } from "./embedding-trouble.ts";
import { GatheredCalls } from "./gathered-calls.ts";
import { LeftOutDatastores } from "./left-out-datastores.ts";
import { VaultEmbedder } from "./vault-embedder.ts";
import { VaultVectors } from "./vault-vectors.ts";

/** After any of these, something may be to embed that was not before. */
const OCCASIONS = [
  VaultEventType.VAULT_SELECTED,
  // The new database knows of no vectors, and the old ones are gone.
  VaultEventType.REHYDRATION_COMPLETED,
  // What was being embedded is cut off.
  DatastoreEventType.REWIND_COMPLETED,
  SettingsEventType.FLAGS_CHANGED,
  EmbeddingEventType.MODEL_CHOSEN,
  DatastoreEventType.AI_ACCESS_UPDATED,
  DatastoreEventType.DATASOURCE_AI_ACCESS_UPDATED,
];

/** What such an import has changed by then gets no job of its own. */
const FAILURES = [ImportV2EventType.OPERATION_FAILED, ImportV2EventType.UPDATE_OPERATION_FAILED];

/** Each time, all that was derived is gone through. */
const DERIVED_TEXTS_PAUSE_MS = 60_000;

/**
 * Names just the field that is needed, so parsing drops any others. It throws if the service is
 * not a string.
 */
const StoredSecretSchema = z.object({ service: z.string() });

/**
 * Puts together all that embeds a vault's texts. From then on the open vault is kept up to date with the user's choice of a
 * model, until `stopAtEnd` has what it is given done.
 */
export async function loadEmbeddingOperation(
  host: AugmentationHost,
  stopAtEnd: (stop: () => Promise<void>) => void,
): Promise<OfferedOperation> {
  const container = DIContainer.getInstance();
  const workerPool = container.resolve(ServiceTokens.WorkerPoolSubsystem);
  const { connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
  const vectorInfra = container.resolve(ServiceTokens.VectorInfrastructure);
  const augmentation = container.resolve(ServiceTokens.AugmentationSubsystem);
  const flags = getFlagCache();
  const getUserId = () => flags.getCurrentUserId();
  // Looked up anew at each call and possibly undefined. LeftOutDatastores, for one, then lists
  // nothing, but throws when asked for a change.
  const getSettingsStorage = () => findService(ServiceTokens.SettingsSubsystem)?.getStorage();

  const secrets = embeddingSecretAccess();
  // The order follows what each part needs: the jobs take the choice, the left out datastores and
  // the vectors, and the embedder takes all of these.
  const choice = new EmbeddingModelChoice({ getSettingsStorage, flags, workerPool });
  const vectors = new VaultVectors({ workerPool, connectionManager, vectorInfra });
  const leftOut = new LeftOutDatastores({ getSettingsStorage, getUserId });
  const jobs = new EmbeddingJobs({ host, choice, leftOut, vectors, connectionManager, getUserId });
  const embedder = new VaultEmbedder({
    augmentation,
    choice,
    leftOut,
    vectors,
    jobs,
    secrets,
    workerPool,
    connectionManager,
    trouble: embeddingTrouble,
    getSettingsStorage,
    getUserId,
    // The service is looked up when this is called, so it need not exist yet while the parts are
    // put together.
    forgetModels: () => findService(ServiceTokens.QueryEmbeddingService)?.forgetModels(),
    getActiveVaultId: findActiveVaultId,
    listUnfinishedImports: () => findService(ServiceTokens.ImportV2Subsystem)?.listUnfinishedIds() ?? [],
  });

  const eventBus = container.resolve(ServiceTokens.CentralEventBus);
  const subscriptions = OCCASIONS.map((type) => eventBus.subscribe(type, () => embedder.begin()));
  // Added to the same list as the occasions, so that the stop function ends these subscriptions
  // too.
  for (const type of FAILURES) subscriptions.push(eventBus.subscribe(type, () => embedder.catchUp()));
  subscriptions.push(
    eventBus.subscribe(SecretEventType.STORED, ({ data }) =>
      embedder.onKeyEntered(StoredSecretSchema.parse(data).service),
    ),
  );
  // With texts kept at 0, 10 and 50 seconds, the first leads to a call at once. The second sets a
  // timer for the remaining 50 seconds, the third finds it set, and both share the call at about
  // 60 seconds.
  const derivedTexts = new GatheredCalls(() => embedder.onTextsDerived(), DERIVED_TEXTS_PAUSE_MS);
  subscriptions.push(eventBus.subscribe(AugmentationEventType.TEXT_KEPT, () => derivedTexts.ask()));
  stopAtEnd(async () => {
    // Unsubscribing comes first: stopping the gathered calls only clears a pending timer, and if
    // there was none, a later event could still set one.
    for (const unsubscribe of subscriptions) unsubscribe();
    derivedTexts.stop();
    embedder.stop();
  });
  // Makes up for occasions that passed before the subscriptions were in place, such as a vault
  // that was selected earlier.
  embedder.begin();

  const catchUp = () => embedder.catchUp();
  // The trouble memory given to the runner is the one the embedder holds, so both see the same
  // latest trouble.
  return {
    operation: new EmbeddingOperation({ host, flags, choice, vectors, jobs, catchUp }),
    runner: new EmbeddingRunner({
      workerPool,
      secrets,
      trouble: embeddingTrouble,
      allowances: geminiAllowances,
      // Wrapped in arrow functions, as are the next two, because a method handed over bare would
      // lose its object.
      isWanted: (modelKey) => choice.isWanted(modelKey),
      selectSendable: (job, texts) => jobs.selectSendable(job, texts),
      onFinalized: (context, outcome) => embedder.onJobFinalized(context, outcome),
    }),
  };
}

function findActiveVaultId(): string | undefined {
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const vaultId = vaults?.getActiveVaultId();
  // A vault that is being deleted counts as none being open, and so do a missing subsystem and a
  // missing id.
  return vaultId && !vaults?.isBeingDeleted(vaultId) ? vaultId : undefined;
}
