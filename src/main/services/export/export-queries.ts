import { measureFilesInPlace } from "./selection/measure-files-in-place.ts";
import { findStoredMails, readStoredMails } from "./source-native/stored-mails.ts";

/** What threads look up for exports. */
export const EXPORT_QUERIES = {
  storedMails: findStoredMails,
  storedMailTexts: readStoredMails,
  filesInPlace: measureFilesInPlace,
};
