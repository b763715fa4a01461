/** The query parameters of an address that a service put into its data. */
export function parseProviderUrlParams(url: unknown): Record<string, string> | null {
  if (typeof url !== "string" || !url.includes("?")) return null;
  const parameters = [...new URLSearchParams(url.slice(url.indexOf("?")))];
  return parameters.length > 0 ? Object.fromEntries(parameters) : null;
}
