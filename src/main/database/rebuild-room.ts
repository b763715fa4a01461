/** A rebuilt database is first written beside the old one, and then into its log: it needs so many times its size. */
export const REBUILD_ROOM_FACTOR = 2;

/** Nobody else can write while a file is written anew: at this size for half a second. */
export const SMALL_FILE_BYTES = 50_000_000;
