import type { MouseEvent } from "react";

/** False if a key pressed the button: `detail` is the click count, which is 0 then. */
export const isMouseClick = ({ detail }: MouseEvent) => detail > 0;
