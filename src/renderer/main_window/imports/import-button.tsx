import { Plus } from "lucide-react";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { goTo } from "../routing/route.ts";

/** Leads to the choice of an export. */
export const ImportButton = (button: Pick<ButtonProps, "size" | "className">) => (
  <Button {...button} kind="primary" icon={Plus} onClick={() => goTo("/imports/new")}>
    Import something
  </Button>
);
