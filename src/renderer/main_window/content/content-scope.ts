import { createContext, use } from "react";

/** Where the files that a content refers to are stored. */
export interface ContentScope {
  readonly vaultId: string;
  readonly datastoreId: number;
}

/** Give it a value that stays the same object: all content below follows it. */
export const ContentScopeContext = createContext<ContentScope | null>(null);

export const useContentScope = (): ContentScope | null => use(ContentScopeContext);
