/**
 * Joins both with a dot: "mail" and "emails" give "mail.emails".
 */
export const nativeCategoryId = (datasourceName: string, id: string): string => `${datasourceName}.${id}`;
