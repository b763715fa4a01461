import { stripVaultPrefix } from "../../database/vault-names.ts";
import { VectorAPIError } from "./vector-errors.ts";

export const VALID_COLLECTION_TYPES = ["blocks", "resources", "annotations"] as const;

export type VectorCollectionType = (typeof VALID_COLLECTION_TYPES)[number];

const UUID = [8, 4, 4, 4, 12].map((digits) => `[0-9a-fA-F]{${digits}}`).join("-");
const VAULT_UUID = new RegExp(`^${UUID}$`);
const COLLECTION_NAME = new RegExp(`^v-(${UUID})-(\\w+)$`);

export const normalizeVaultId = stripVaultPrefix;

/** The vault that a collection's name tells, in lower case. */
export function extractVaultId(collectionName: string): string | null {
  return parseCollectionName(collectionName)?.vaultId ?? null;
}

/** Reads "v-<vault>-<type>", whatever the type is. */
export function parseCollectionName(
  name: string,
): { readonly vaultId: string; readonly type: string } | null {
  const [, vaultId, type] = COLLECTION_NAME.exec(name) ?? [];
  return vaultId && type ? { vaultId: vaultId.toLowerCase(), type } : null;
}

export function isCollectionType(type: string): type is VectorCollectionType {
  return VALID_COLLECTION_TYPES.some((valid) => valid === type);
}

/** Names the collections of vaults. */
export class CollectionManager {
  readonly #nameCache = new Map<string, string>();

  /** The vault's id may carry its prefix. */
  resolve(vaultId: string, collectionType: string): string {
    const key = `${vaultId}:${collectionType}`;
    const known = this.#nameCache.get(key);
    if (known) return known;
    const id = normalizeVaultId(vaultId);
    if (!VAULT_UUID.test(id)) {
      throw new VectorAPIError(`Invalid vault ID format: ${id}. Expected UUID v4.`, "INVALID_VAULT_ID");
    }
    if (!isCollectionType(collectionType)) {
      const allowed = VALID_COLLECTION_TYPES.join(", ");
      throw new VectorAPIError(
        `Invalid collection type: '${collectionType}'. Must be one of: ${allowed}`,
        "INVALID_COLLECTION_TYPE",
      );
    }
    const name = `v-${id.toLowerCase()}-${collectionType}`;
    this.#nameCache.set(key, name);
    return name;
  }

  extractVaultId(collectionName: string): string | null {
    return extractVaultId(collectionName);
  }

  extractCollectionType(collectionName: string): VectorCollectionType | null {
    const type = parseCollectionName(collectionName)?.type;
    return type && isCollectionType(type) ? type : null;
  }

  clearCache(): void {
    this.#nameCache.clear();
  }
}
