/** A rebuilt database is first written beside the old one, and then into its log: it needs so many times its size. */
export const REBUILD_ROOM_FACTOR = 2;
