import type { ReactNode } from "react";
import { Checkbox } from "../../primitives/checkbox.tsx";
import { kindOf } from "../../sources/datasource-kinds.ts";
import { FolderPath } from "../../vaults/folder-path.tsx";
import { TextWithActions } from "../text-with-actions.tsx";

interface SourceRowProps {
  readonly kind: string;
  readonly name: string;
  /** Of the folder that it is, or lies in. */
  readonly path: string;
  /** What is to be known of it. */
  readonly children: ReactNode;
  readonly actions?: ReactNode;
  /** None for what can't be imported now. */
  readonly selection?:
    | { readonly isChosen: boolean; readonly onChange: (isChosen: boolean) => void }
    | undefined;
}

/** Something on this computer that is or can be a source. */
export function SourceRow({ kind, name, path, children, actions, selection }: SourceRowProps) {
  const { icon: Icon } = kindOf(kind);
  return (
    <li className="flex items-start gap-3 px-3 py-2.5">
      {selection && (
        <Checkbox
          aria-label={`Choose “${name}”`}
          checked={selection.isChosen}
          onChange={selection.onChange}
          className="mt-0.5"
        />
      )}
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <TextWithActions actions={actions && <div className="flex shrink-0 items-center gap-1">{actions}</div>}>
        <p className="flex flex-wrap items-baseline gap-x-2.5">
          <span className="max-w-full font-medium wrap-anywhere">{name}</span>
          <span className="min-w-24 flex-1 text-text-tertiary">
            <FolderPath path={path} />
          </span>
        </p>
        <p className="text-text-secondary">{children}</p>
      </TextWithActions>
    </li>
  );
}
