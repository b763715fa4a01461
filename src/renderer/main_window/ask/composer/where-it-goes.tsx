/*
 * Names where a message goes with the chosen model: nowhere beyond this computer, or to a maker, a
 * place or simply the internet. The place in the model's menu option decides whether it is local,
 * and `Line` draws either case with the fuller explanation in its title.
 */
import { CloudUpload, HardDrive } from "lucide-react";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { findMaker } from "../../outside-assistants/makers.ts";

/** Whether what is written leaves the computer, and to whom: said before it does. */
export function WhereItGoes({ model }: { readonly model: CatalogModel }) {
  const place = modelMenuOptions([model])[0]?.place;
  if (place?.isLocal) {
    return (
      <Line icon={HardDrive} title="The model runs here, and nothing is sent anywhere.">
        Stays on this computer
      </Line>
    );
  }
  // A known maker is named before the model's place, and only then is the program added that it
  // goes through.
  const maker = findMaker(model);
  return (
    <Line
      icon={CloudUpload}
      title="With what you attach, and with what the assistant reads in your vault for the answer."
    >
      Goes to {maker?.name ?? place?.name ?? "the internet"}
      {maker && ` through ${maker.program}`}
    </Line>
  );
}

interface LineProps {
  readonly icon: typeof HardDrive;
  readonly title: string;
  readonly children: React.ReactNode;
}

const Line = ({ icon: Icon, title, children }: LineProps) => (
  <p title={title} className="flex items-center gap-1.5">
    <Icon aria-hidden className="size-3.5 shrink-0" />
    <span>{children}</span>
  </p>
);
