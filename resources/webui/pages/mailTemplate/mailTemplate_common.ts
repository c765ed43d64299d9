import "./mailTemplate"; // the page itself says that it is fixed
