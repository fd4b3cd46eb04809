const SVG = "http://www.w3.org/2000/svg";

/** Zorbel's logo, a bowl above a bar. */
export const LOGO_MARK = "M2 3.5h16a8 8 0 0 1-16 0ZM2 14h16v1.75H2Z";

const LINES = {
  fill: "none",
  stroke: "currentColor",
  "stroke-width": "1.6",
  "stroke-linecap": "round",
  "stroke-linejoin": "round",
};

/** Draws path data in a 20 × 20 viewBox, for the pages that do without React. */
export function drawShape(className: string, shape: string): SVGElement {
  const drawing = document.createElementNS(SVG, "svg");
  drawing.setAttribute("class", className);
  drawing.setAttribute("viewBox", "0 0 20 20");
  drawing.setAttribute("aria-hidden", "true");
  const path = drawing.appendChild(document.createElementNS(SVG, "path"));
  path.setAttribute("d", shape);
  return drawing;
}

/** Draws path data as lines in the colour of the text, like the icons in icons.tsx. */
export function drawLineIcon(shape: string): SVGElement {
  const icon = drawShape("icon", shape);
  for (const [name, value] of Object.entries(LINES)) icon.setAttribute(name, value);
  return icon;
}
