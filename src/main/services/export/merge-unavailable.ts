export const MERGE_UNAVAILABLE = "Exports can't be merged. Export each source by itself.";
