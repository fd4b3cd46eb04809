import "../runtime/hand/picture.ts";
