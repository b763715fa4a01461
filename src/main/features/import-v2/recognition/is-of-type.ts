/** Whether a file has one of an importer's `supportedTypes`. Those with a dot may also be its whole name. */
export function isOfType(name: string, types: readonly string[]): boolean {
  const lowerName = name.toLowerCase();
  return types
    .map((type) => type.toLowerCase())
    .some((type) => lowerName.endsWith(`.${type}`) || (lowerName === type && type.includes(".")));
}
