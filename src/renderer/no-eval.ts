import { config } from "zod";

// The page's policy forbids code that is made at run time: schemas would try it, and each try counts as a violation.
// They look at this when they are made, so it must come before every other import.
config({ jitless: true });
