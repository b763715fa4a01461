/**
 * How documents in folders are cut into texts. To be raised with each change to that: the next update then reads them all
 * again, and otherwise only those that have changed.
 */
export const DOCUMENT_VERSION = 2;
