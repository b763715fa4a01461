/** What a project holds lies in a source of its own, which people know by the project's name. */
export const nameSource = (datastoreName: string): string => datastoreName.replace(/ \[Internal\]$/, "");
