import { History, X } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { useVault } from "../queries/vault-context.ts";
import { forgetSearch, recentSearches } from "./recent-searches.ts";

interface SearchStartProps {
  readonly text: string;
  readonly onSearch: (text: string) => void;
}

/** Before there is something to search for. */
export function SearchStart({ text, onSearch }: SearchStartProps) {
  const { id: vaultId } = useVault();
  const searches = useStore(recentSearches(vaultId));
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-5 pt-2 pb-6">
      <p className="leading-6 text-pretty text-text-secondary">
        {text.trim() ? (
          "Type a word to search for."
        ) : (
          <>
            Finds words anywhere in your vault. <Sample>"Quotes"</Sample> keep a phrase together,{" "}
            <Sample>OR</Sample> finds either word, <Sample>NOT</Sample> leaves one out.
          </>
        )}
      </p>
      {searches.length > 0 && (
        <section aria-label="Recent searches" className="mt-6">
          <h2 className="mb-1 text-xs font-medium text-text-tertiary">Recent searches</h2>
          <ul className="-mx-2">
            {searches.map((search) => (
              <li
                key={search}
                className="group flex items-center rounded-md pr-1 hover:bg-surface-2 focus-within:bg-surface-2"
              >
                <button
                  type="button"
                  onClick={() => onSearch(search)}
                  className="flex h-8 min-w-0 flex-1 items-center gap-2.5 rounded-md px-2 text-left"
                >
                  <History aria-hidden className="size-4 shrink-0 text-text-tertiary" />
                  <span className="truncate">{search}</span>
                </button>
                <IconButton
                  icon={X}
                  label={`Forget “${search}”`}
                  className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                  onClick={() => forgetSearch(vaultId, search)}
                />
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

const Sample = ({ children }: { children: string }) => (
  <code className="rounded bg-surface-2 px-1 py-0.5 font-sans text-text-primary">{children}</code>
);
