import { z } from "zod";
import { EmbeddingEventType } from "../../../../../shared/channels/embeddings.ts";
import type { ModelFileAnswer } from "../../../../../shared/channels/filesystem.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { validateGemmaModelPath } from "../../../services/local-models/validate-gemma-model-path.ts";
import { validateGgufPath } from "../../../services/local-models/validate-gguf-path.ts";
import { FileDialog } from "../../files/file-dialog.ts";
import { getExecutionContext } from "./get-execution-context.ts";

type ModelCheck = { readonly ok: true; readonly realpath: string } | { readonly ok: false; error: string };

interface ModelRuntime {
  readonly preference: string;
  readonly dialogTitle: string;
  readonly check: (path: string) => Promise<ModelCheck>;
  readonly logs: { readonly dialog: string; readonly rejection: string; readonly write: string };
}

const EMBEDDING: ModelRuntime = {
  preference: "local-embedding-model-path",
  dialogTitle: "Select GGUF Embedding Model",
  check: checkEmbeddingModel,
  logs: {
    dialog: "Failed to open GGUF dialog",
    rejection: "Rejected GGUF path during select-and-save",
    write: "Failed to persist validated GGUF path",
  },
};

const GEMMA: ModelRuntime = {
  preference: "local-gemma-model-path",
  dialogTitle: "Select Gemma 4 GGUF Model",
  check: checkGemmaModel,
  logs: {
    dialog: "Failed to open Gemma GGUF dialog",
    rejection: "Rejected Gemma GGUF path during select-and-save",
    write: "Failed to persist validated Gemma GGUF path",
  },
};

const UTILITY: ModelRuntime = {
  preference: "local-gguf-utility-model-path",
  dialogTitle: "Select Utility GGUF Model",
  check: inspectUtilityModel,
  logs: {
    dialog: "Failed to open utility GGUF dialog",
    rejection: "Rejected utility GGUF path during validate-and-save",
    write: "Failed to persist validated utility GGUF path",
  },
};

const UserSchema = z.object({ userId: z.string().min(1) });
const UserFileSchema = UserSchema.extend({ path: z.string() });

/** Lets the user choose the files of the local models. A path is stored only once its file has been checked. */
export class LocalModelFiles {
  readonly #container = DIContainer.getInstance();
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  async selectAndSaveEmbeddingFile(payload: unknown): Promise<ModelFileAnswer> {
    const answer = await this.#selectAndSave(EMBEDDING, payload);
    if (answer.ok) this.#announceEmbeddingModel();
    return answer;
  }

  async selectAndSaveGemmaFile(payload: unknown): Promise<ModelFileAnswer> {
    const answer = await this.#selectAndSave(GEMMA, payload);
    if (answer.ok) {
      const { userId } = UserSchema.parse(payload);
      await this.refreshAgentProviders("local-gemma-model-path-selected", { userId });
    }
    return answer;
  }

  async selectAndSaveUtilityFile(payload: unknown): Promise<ModelFileAnswer> {
    const { data: user } = UserSchema.safeParse(payload);
    if (!user) return refuse("invalid payload");
    const choice = await this.selectUtilityGgufFile();
    if (!choice.ok) return choice;
    return this.validateAndSaveUtilityGgufFile({ ...user, path: choice.path });
  }

  selectUtilityGgufFile(): Promise<ModelFileAnswer> {
    return this.#select(UTILITY);
  }

  async validateAndSaveUtilityGgufFile(payload: unknown): Promise<ModelFileAnswer> {
    const { data } = UserFileSchema.safeParse(payload);
    if (!data) return refuse("invalid payload");
    const activeUserId = await this.#getActiveUserId();
    if (activeUserId === undefined) return refuse("active user unavailable");
    const { userId, path } = data;
    if (userId !== activeUserId) {
      this.#logger.warn("Rejected utility GGUF save for non-active user", { userId, activeUserId });
      return refuse("user mismatch");
    }
    return this.#checkAndSave(UTILITY, userId, path);
  }

  /** Never fails. */
  async refreshAgentProviders(reason: string, details?: Readonly<Record<string, unknown>>): Promise<void> {
    if (!this.#container.hasBinding(ServiceTokens.AgentService)) return;
    try {
      await this.#container.resolve(ServiceTokens.AgentService).refreshProviders?.(reason, details);
    } catch (error) {
      this.#logger.warn("Failed to refresh agent providers after Gemma model change", { reason, error });
    }
  }

  /** The open vault is embedded anew with it. */
  #announceEmbeddingModel(): void {
    if (!this.#container.hasBinding(ServiceTokens.CentralEventBus)) return;
    this.#container
      .resolve(ServiceTokens.CentralEventBus)
      .publish(
        createBusEvent({
          type: EmbeddingEventType.MODEL_CHOSEN,
          category: "SYSTEM",
          severity: "info",
          data: { timestamp: Date.now() },
        }),
      );
  }

  async #selectAndSave(runtime: ModelRuntime, payload: unknown): Promise<ModelFileAnswer> {
    const { data: user } = UserSchema.safeParse(payload);
    if (!user) return refuse("missing userId");
    const choice = await this.#select(runtime);
    return choice.ok ? this.#checkAndSave(runtime, user.userId, choice.path) : choice;
  }

  async #select({ dialogTitle, logs }: ModelRuntime): Promise<ModelFileAnswer> {
    try {
      const choice = await FileDialog.showOpenDialog({
        title: dialogTitle,
        files: true,
        multiple: false,
        showHidden: false,
        filters: [{ name: "GGUF", extensions: ["gguf"] }],
      });
      const path = choice?.canceled ? undefined : choice?.filePaths[0];
      return path ? { ok: true, path } : { ok: false };
    } catch (error) {
      this.#logger.error(logs.dialog, { error });
      return refuse("dialog failed");
    }
  }

  async #checkAndSave(runtime: ModelRuntime, userId: string, path: string): Promise<ModelFileAnswer> {
    const check = await runtime.check(path);
    if (!check.ok) {
      this.#logger.warn(runtime.logs.rejection, { reason: check.error });
      return refuse(check.error);
    }
    try {
      const preferences = { [runtime.preference]: check.realpath };
      await this.#getStorage().updateUserSettings(userId, { preferences }, { bypassReservedKeyCheck: true });
      return { ok: true, path: check.realpath };
    } catch (error) {
      this.#logger.error(runtime.logs.write, { error });
      return refuse("persist failed");
    }
  }

  async #getActiveUserId(): Promise<string | undefined> {
    try {
      return (await getExecutionContext("user")).actorId;
    } catch (error) {
      this.#logger.warn("Could not resolve active user for utility GGUF save", { error: messageOf(error) });
      return undefined;
    }
  }

  #getStorage(): SettingsStorage {
    return this.#container.hasBinding(ServiceTokens.SettingsSubsystem)
      ? this.#container.resolve(ServiceTokens.SettingsSubsystem).getStorage()
      : new SettingsStorage(this.#container.resolve(ServiceTokens.DatabaseInfra));
  }
}

async function checkEmbeddingModel(path: string): Promise<ModelCheck> {
  const workerPool = findService(ServiceTokens.WorkerPoolSubsystem);
  if (!workerPool) return validateGgufPath(path);
  const { checkEmbeddingModelFile } = await import(
    "../../../services/embeddings/check-embedding-model-file.ts"
  );
  return checkEmbeddingModelFile(path, workerPool);
}

/** Its name says which model a file is, and nothing of whether all of it is there. */
async function checkGemmaModel(path: string): Promise<ModelCheck> {
  const check = await validateGemmaModelPath(path);
  if (!check.ok) return check;
  const { findModelFileFault } = await import("../../../services/local-models/gguf/find-model-file-fault.ts");
  const fault = await findModelFileFault(check.realpath);
  return fault ? { ok: false, error: `This model file can't be used: ${fault}` } : check;
}

async function inspectUtilityModel(path: string): Promise<ModelCheck> {
  const container = DIContainer.getInstance();
  return container.hasBinding(ServiceTokens.UtilityModelInspector)
    ? container.resolve(ServiceTokens.UtilityModelInspector).inspectUtilityModelFile(path)
    : { ok: false, error: "the utility runtime is not available" };
}

function refuse(error: string): ModelFileAnswer {
  return { ok: false, error };
}
