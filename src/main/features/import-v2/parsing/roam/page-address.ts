export const DEFAULT_BASE_URL = "/page";

/** How links name a page, however its name is written. */
export const normalizePageName = (name: string): string => name.trim().toLowerCase().replace(/\s+/g, "-");

export const pageAddress = (baseUrl: string, normalizedName: string): string =>
  `${baseUrl}/${encodeURIComponent(normalizedName.toWellFormed())}`;
