/** The first element of every query's key: what changes together is fetched again together. */
export const QueryFamily = {
  /** The user and the global settings. */
  ACCOUNT: "account",
  VAULTS: "vaults",
  /** What is known of the tokens of outside services. Its keys go on with the service's id. */
  TOKENS: "tokens",
  /**
   * Whatever is read out of a vault: datastores, blocks, counts, activity. Its keys go on with the vault's id and the
   * matter, such as "document". An event whose channel `makesStale` a matter has only that fetched again.
   */
  CONTENT: "content",
} as const;
