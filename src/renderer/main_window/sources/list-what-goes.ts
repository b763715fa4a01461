import type { PreviewDeletionResponse } from "../../../main/services/datastore/datastore-requests.ts";
import { countOf } from "../formats/numbers.ts";

/** "3 texts derived from it and 2 packages for AI programs that hold it", after what else is named. */
export function listWhatGoes(
  { derivedTextCount = 0, packageCount = 0 }: Partial<PreviewDeletionResponse> = {},
  it: "it" | "them",
  others: readonly string[] = [],
): string {
  const one = `package for AI programs that holds ${it}`;
  const many = `packages for AI programs that hold ${it}`;
  return new Intl.ListFormat("en-GB").format([
    ...others,
    ...(derivedTextCount > 0 ? [`${countOf(derivedTextCount, "text")} derived from ${it}`] : []),
    ...(packageCount > 0 ? [countOf(packageCount, one, many)] : []),
  ]);
}
