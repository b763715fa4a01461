import type { ResolverInput } from "./resolver-records.ts";

/** In one form: file systems write the same letters in two ways. Nothing when it is blank. */
export function sourceIdOf({ sourceId }: Pick<ResolverInput, "sourceId">): string | undefined {
  return sourceId?.normalize("NFC").trim() || undefined;
}
