"""A login for Radicale: besides its users the owner of a token of the cloud account, who has an address book there."""
import json
import os

from radicale.auth import htpasswd

PLUGIN_CONFIG_SCHEMA = {"auth": {"cloud_memory": {"value": "", "type": str}}}
CLOUD = "the cloud knows him"  # in place of a password


class Auth(htpasswd.Auth):
    def __init__(self, configuration):
        super().__init__(configuration.copy(PLUGIN_CONFIG_SCHEMA))

    def get_external_login(self, environ):
        token = environ.get("HTTP_X_MC_TOKEN")
        return (self.find_owner(token), CLOUD) if token else ()

    def find_owner(self, token):
        """Also makes his address book."""
        path = self.configuration.get("auth", "cloud_memory")
        if not os.path.exists(path):
            return ""
        with open(path, encoding="utf-8") as file:
            owner = json.load(file)["tokens"].get(token, {}).get("muid", "")
        folder = os.path.join(self.configuration.get("storage", "filesystem_folder"), "collection-root", owner, "contacts")
        if owner and not os.path.exists(folder):
            os.makedirs(folder)
            with open(os.path.join(folder, ".Radicale.props"), "w", encoding="utf-8") as file:
                file.write('{"tag": "VADDRESSBOOK"}')
        return owner

    def check(self, login, password):
        return login if password == CLOUD else getattr(super(), CHECK)(login, password)


# Newer versions have a "login" of their own above it.
CHECK = "_login" if hasattr(htpasswd.Auth, "_login") else "login"
setattr(Auth, CHECK, Auth.check)
