import "../runtime/automation/picture.ts";
