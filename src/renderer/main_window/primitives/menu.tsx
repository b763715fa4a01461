/*
 * Draws two kinds of menu from the same data: groups of items go through one shared renderer,
 * which builds the rows with whichever Radix parts it is handed. Choosing a row doesn't run its
 * action. The action is put in a ref while the menu closes, and run from the menu's
 * `onCloseAutoFocus`. Each menu therefore has to wire both halves, the storing and the carrying
 * out, or a choice would do nothing.
 */
import { Check, type LucideIcon } from "lucide-react";
import { ContextMenu, DropdownMenu } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { cx } from "./cx.ts";
import { Shortcut } from "./shortcut.tsx";

/**
 * `label` is also the React key of its row, so it must be unique within its group; the first label
 * of a group is that group's key and must differ from the other groups' first labels.
 */
export interface MenuItem {
  readonly label: string;
  readonly icon?: LucideIcon;
  readonly shortcut?: string;
  readonly danger?: boolean;
  readonly disabled?: boolean;
  /** For what is on or off. */
  readonly isChecked?: boolean;
  readonly onSelect: () => void;
}

/** Groups are divided by a line; empty ones are left out. */
export type MenuGroups = readonly (readonly MenuItem[])[];

interface MenuProps {
  /** A function is asked each time that the menu opens. */
  readonly groups: MenuGroups | (() => MenuGroups);
  readonly align?: "start" | "center" | "end";
  /** One button. */
  readonly children: ReactNode;
}

/**
 * The height limit reads the general popper variable rather than one named after either menu, so
 * one string serves both.
 */
const PANEL =
  "z-50 max-h-(--radix-popper-available-height) min-w-48 max-w-80 animate-appear overflow-y-auto rounded-lg border border-border-default bg-surface-0 p-1 shadow-floating dark:bg-surface-2";

/** Opens below its button. */
export function Menu({ groups, align = "end", children }: MenuProps) {
  const choice = useChoice();
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>{children}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={choice.carryOut}
          className={PANEL}
        >
          <Groups of={DropdownMenu} groups={groups} onChoose={choice.choose} />
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

/**
 * There is no `align` here, as the menu is placed at the pointer and not along the edge of a
 * button.
 */
interface RightClickMenuProps extends Omit<MenuProps, "align"> {
  /** While there is nothing to choose from. */
  readonly disabled?: boolean;
}

/** Opens where its element is clicked with the right button, or by the menu key. */
export function RightClickMenu({ groups, disabled = false, children }: RightClickMenuProps) {
  const choice = useChoice();
  return (
    <ContextMenu.Root>
      <ContextMenu.Trigger asChild disabled={disabled}>
        {children}
      </ContextMenu.Trigger>
      <ContextMenu.Portal>
        <ContextMenu.Content collisionPadding={8} onCloseAutoFocus={choice.carryOut} className={PANEL}>
          <Groups of={ContextMenu} groups={groups} onChoose={choice.choose} />
        </ContextMenu.Content>
      </ContextMenu.Portal>
    </ContextMenu.Root>
  );
}

/** Carries out what was chosen once the menu has given the focus back: a dialog that opens then can keep it. */
function useChoice() {
  // A ref, not state: storing a choice needs no new render, and the closing callback reads the
  // latest value whichever render it came from.
  const chosen = useRef<(() => void) | null>(null);
  return {
    choose: (action: () => void) => {
      chosen.current = action;
    },
    carryOut: () => {
      const action = chosen.current;
      // Emptied before the action runs, so that closing the menu later without a choice doesn't
      // repeat the last one.
      chosen.current = null;
      // Without a delay this still waits for a new task, after the focus handling that is under
      // way has ended.
      if (action) setTimeout(action);
    },
  };
}

type MenuParts =
  Pick<typeof DropdownMenu, "CheckboxItem" | "Group" | "Item" | "Separator"> | typeof ContextMenu;

interface GroupsProps extends Pick<MenuProps, "groups"> {
  readonly of: MenuParts;
  readonly onChoose: (action: () => void) => void;
}

function Groups({ of: parts, groups, onChoose }: GroupsProps) {
  // The cast gives the four parts one type for the JSX below; both kinds of menu have them under
  // the same names.
  const { CheckboxItem, Group, Item, Separator } = parts as typeof DropdownMenu;
  // Radix mounts the content only while the menu is open, so a function is called on opening, and
  // again if the open menu is rendered anew. It should be quick and change nothing.
  const all = typeof groups === "function" ? groups() : groups;
  // Filtering comes before the index is used, so lines stand only between groups that are shown:
  // sizes 0, 2, 0, 1 give two groups and one line. It also ensures that `group[0]` exists for the
  // key.
  const filled = all.filter((group) => group.length > 0);
  return filled.map((group, index) => (
    <Group key={group[0]!.label}>
      {index > 0 && <Separator className="mx-1 my-1 h-px bg-border-subtle" />}
      {group.map(({ label, icon, shortcut, danger, disabled, isChecked, onSelect }) => {
        // The check mark takes the place of the item's own icon while it is on; when off, the own
        // icon is shown, if there is one.
        const Icon = isChecked ? Check : icon;
        // `false` still makes a checkbox row, which screen readers can announce as off; only a
        // missing `isChecked` makes a plain one.
        const Row = isChecked === undefined ? Item : CheckboxItem;
        return (
          <Row
            key={label}
            disabled={disabled}
            {...(isChecked !== undefined && { checked: isChecked })}
            onSelect={() => onChoose(onSelect)}
            className={cx(
              "flex items-center gap-2.5 rounded-md px-2 py-1.5 outline-none data-disabled:opacity-45 data-highlighted:bg-surface-2 dark:data-highlighted:bg-surface-3",
              danger && "text-error-foreground",
            )}
          >
            {Icon && (
              <Icon
                aria-hidden
                className={cx("size-4 shrink-0", danger ? "opacity-80" : "text-text-tertiary")}
              />
            )}
            <span className="min-w-0 flex-1 truncate">{label}</span>
            {shortcut && <Shortcut keys={shortcut} />}
          </Row>
        );
      })}
    </Group>
  ));
}
