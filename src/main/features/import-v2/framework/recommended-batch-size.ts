/** How many blocks go into the temporary database at once. */
export const RECOMMENDED_BATCH_SIZE = 1000;
