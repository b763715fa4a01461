import { kindOf } from "../sources/datasource-kinds.ts";
import type { AppHome } from "./app-homes.ts";
import { changeDraft } from "./import-draft.ts";

/** For programs of which this computer has several, or one with several users. */
export const HomeChoice = ({ homes }: { homes: readonly AppHome[] }) => (
  <section aria-labelledby="homes">
    <h2 id="homes" className="mb-1.5 font-medium">
      Found on this computer
    </h2>
    <ul className="-mx-2.5">
      {homes.map(({ kind, name, path }) => {
        const { icon: Icon, name: nameOfKind } = kindOf(kind);
        return (
          <li key={path}>
            <button
              type="button"
              onClick={() => changeDraft({ paths: [path] })}
              title={path}
              className="flex w-full items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left hover:bg-surface-2"
            >
              <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
              <span className="shrink-0">{name ?? nameOfKind}</span>
              <span className="min-w-0 flex-1 truncate text-text-tertiary">{path}</span>
            </button>
          </li>
        );
      })}
    </ul>
  </section>
);
