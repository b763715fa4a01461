/** Another attempt at the same answer finds by it what the first one has stored. */
export const grantIdOf = (turnId: string, attachmentId: string): string => `${turnId}:${attachmentId}`;

export const isGrantOf = (turnId: string, grantId: string): boolean => grantId.startsWith(`${turnId}:`);
