import { statSync } from "node:fs";
import { toVaultId } from "../../../database/vault-names.ts";
import type { ChosenEmbeddingModel } from "./embedding-model-choice.ts";
import type { LeftOutParts } from "./left-out-datastores.ts";

type ModelFile = Pick<ChosenEmbeddingModel, "modelPath">;

/** Remembers which file has embedded each vault. Another model's file may have the same name, but hardly the same size. */
export class KnownModelFiles {
  readonly #parts: LeftOutParts;
  /** As they were first seen: threads keep the model that they have loaded. */
  readonly #sizes = new Map<string, number | undefined>();

  constructor(parts: LeftOutParts) {
    this.#parts = parts;
  }

  /** Whether another file of the same name has embedded the vault. */
  async isReplaced(vaultId: string, model: ModelFile): Promise<boolean> {
    const size = this.#sizeOf(model);
    const known = await this.#read(vaultId);
    return size !== undefined && known !== undefined && known !== size;
  }

  async remember(vaultId: string, model: ModelFile): Promise<void> {
    const size = this.#sizeOf(model);
    const userId = this.#parts.getUserId();
    if (size === undefined || !userId || (await this.#read(vaultId)) === size) return;
    const preferences = { [keyOf(vaultId)]: size };
    await this.#parts.getSettingsStorage()?.updateUserSettings(userId, { preferences });
  }

  async #read(vaultId: string): Promise<number | undefined> {
    const userId = this.#parts.getUserId();
    const settings = userId ? await this.#parts.getSettingsStorage()?.getUserSettings(userId) : undefined;
    const size = settings?.preferences[keyOf(vaultId)];
    return typeof size === "number" ? size : undefined;
  }

  #sizeOf({ modelPath }: ModelFile): number | undefined {
    if (!modelPath) return undefined;
    const size = this.#sizes.get(modelPath) ?? statSync(modelPath, { throwIfNoEntry: false })?.size;
    this.#sizes.set(modelPath, size);
    return size;
  }
}

function keyOf(vaultId: string): string {
  return `embedding-model-size:${toVaultId(vaultId)}`;
}
