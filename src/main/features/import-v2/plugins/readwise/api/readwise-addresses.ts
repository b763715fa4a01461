const SITE = (process.env.KESTRUNE_READWISE_API_URL || "https://readwise.io").replace(/\/$/, "");

/** Answers 204 to a valid token. */
export const V2_AUTH_URL = `${SITE}/api/v2/auth/`;
export const V2_EXPORT_URL = `${SITE}/api/v2/export/`;
export const V3_LIST_URL = `${SITE}/api/v3/list/`;
export const ACCESS_TOKEN_PAGE = `${SITE}/access_token`;
