const API = (process.env.KESTRUNE_RAINDROP_API_URL || "https://api.raindrop.io/rest/v1").replace(/\/$/, "");

export const RAINDROP_USER_URL = `${API}/user`;
export const RAINDROP_COLLECTIONS_URL = `${API}/collections`;
export const RAINDROP_CHILD_COLLECTIONS_URL = `${API}/collections/childrens`;
export const RAINDROP_RAINDROPS_URL = (collectionId: number): string => `${API}/raindrops/${collectionId}`;
export const RAINDROP_HIGHLIGHTS_URL = `${API}/highlights`;
export const RAINDROP_COLLECTION_HIGHLIGHTS_URL = (collectionId: number): string =>
  `${API}/highlights/${collectionId}`;
