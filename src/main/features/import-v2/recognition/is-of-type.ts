import { toPlainName } from "../shared/to-plain-name.ts";

/** Whether a file has one of an importer's `supportedTypes`. Those with a dot may also be its whole name. */
export function isOfType(name: string, types: readonly string[]): boolean {
  const lowerName = name.toLowerCase();
  const plainName = toPlainName(name);
  return types
    .map((type) => type.toLowerCase())
    .some((type) =>
      type.includes(".") ? `.${plainName}`.endsWith(`.${type}`) : lowerName.endsWith(`.${type}`),
    );
}
