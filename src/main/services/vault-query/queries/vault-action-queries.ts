import { searchVaultTexts } from "../../search/full-text/search-vault-texts.ts";
import { fetchVisibleBlocks } from "../fetch-visible-blocks.ts";

/** What actions ask of a vault. Each runs in a thread. */
export const VAULT_ACTION_QUERIES = {
  vaultTexts: searchVaultTexts,
  visibleBlocks: fetchVisibleBlocks,
};
