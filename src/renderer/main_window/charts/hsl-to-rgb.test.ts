import { expect, it } from "vitest";
import { hslToRgb } from "./hsl-to-rgb.ts";

it.each([
  ["hsl(0, 0%, 50%)", [128, 128, 128]],
  ["hsl(120, 100%, 50%)", [0, 255, 0]],
  ["hsl(0 100% 50%)", [255, 0, 0]],
  ["hsl(240, 100, 25)", [0, 0, 128]],
  ["hsl(210, 40%, 96%)", [241, 245, 249]],
  ["hsl(360, 100%, 50%)", [255, 0, 0]],
  ["color: hsl(0, 100%, 50%); margin: 0", [255, 0, 0]],
  ["hsla(0, 100%, 50%, 0.5)", undefined],
  ["hsl(-10, 50%, 50%)", undefined],
  ["hsl(1.2.3, 50%, 50%)", undefined],
])("reads %s as %j", (text, color) => expect(hslToRgb(text)).toEqual(color));
