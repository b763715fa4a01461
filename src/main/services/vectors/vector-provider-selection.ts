/**
 * Picks the vector store from environment variables, with LanceDB as the default and an error for
 * unknown names.
 */
export type VectorProviderSelection =
  | {
      readonly kind: "lancedb";
      /** One folder for all vaults. Without it each vault has its own. */
      readonly lancedbRootPath?: string;
    }
  | { readonly kind: "sqlite-vec" };

export function resolveVectorProviderSelection({
  env = process.env,
}: {
  readonly env?: Readonly<Record<string, string | undefined>>;
} = {}): VectorProviderSelection {
  // Uses || because a blank value trims to an empty string, which ?? would keep.
  const kind = env.KESTRUNE_VECTOR_PROVIDER?.trim().toLowerCase() || "lancedb";
  if (kind === "sqlite-vec") return { kind };
  if (kind !== "lancedb") {
    throw new Error(`Unsupported KESTRUNE_VECTOR_PROVIDER '${kind}'. Expected 'lancedb' or 'sqlite-vec'.`);
  }
  const lancedbRootPath = env.KESTRUNE_LANCEDB_PATH?.trim();
  // A blank path spreads nothing, so the property is absent rather than empty.
  return { kind, ...(lancedbRootPath && { lancedbRootPath }) };
}
