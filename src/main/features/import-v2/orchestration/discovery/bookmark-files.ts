/** What browsers of the Chromium family keep in a profile's folder, in the order in which it is imported. */
export const CLEAR_TEXT_BOOKMARK_FILES = ["Bookmarks", "AccountBookmarks"] as const;

/** In these only the browser itself can read the bookmarks. The names have changed with its versions. */
export const ENCRYPTED_BOOKMARK_FILES = [
  "EncryptedBookmarks",
  "EncryptedAccountBookmarks",
  "EncryptedBookmarks2",
  "EncryptedAccountBookmarks2",
] as const;
