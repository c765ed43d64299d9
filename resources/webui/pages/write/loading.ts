import { keepTyped } from "./ahead";

keepTyped();
