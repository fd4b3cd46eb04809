import { element } from "../element.ts";
import { BRIDGE_SECTIONS } from "./bridgeControls.ts";
import { renderSections, results } from "./controls.ts";
import { webSections } from "./webControls.ts";

/* The playground's controls in a frame of another site. */

const query = new URLSearchParams(location.search);
const origins = { own: query.get("own") ?? "", other: query.get("other") ?? "" };
const sections = renderSections([...webSections(origins), ...BRIDGE_SECTIONS]);
document.body.append(element("main", {}, element("div", { class: "playground" }, ...sections)));

/** Tests can run scripts in the top frame only, so they reach this one through messages. */
const commands = {
  click: (id: string) => document.getElementById(id)?.click(),
  read: (id: string) => results.get(id) ?? "",
  locate(id: string) {
    const control = document.getElementById(id)!;
    const scroller = document.querySelector("main")!;
    scroller.scrollTop += control.getBoundingClientRect().top - scroller.clientHeight / 2;
    const { left, top, width, height } = control.getBoundingClientRect();
    return { x: left + width / 2, y: top + height / 2 };
  },
};

window.addEventListener("message", ({ data, ports, source }) => {
  if (source === parent) ports[0]?.postMessage(commands[data.command as keyof typeof commands](data.id));
});
