/*
 * Skeletons of the three shell scripts, in which completion_script puts its tables in place of the
 * @@ marks. The scripts work alike: they walk the words before the cursor, join known command
 * words to a path, count other arguments as extra, and set skip while a flag awaits its value.
 * What to offer is then decided in a fixed order: the awaited value, the part after --flag=,
 * flags, file names once there is an extra argument, setting names, and last the command words. A
 * change to the walk or the order has to be made in each script to keep them alike.
 */
#include "engine/cli/completion_templates.h"

namespace zelk::cli {

// The first loop rebuilds args from COMP_WORDS: "--x", "=", "y" becomes "--x=", then "--x=y". The
// second leaves out the last entry, which is the word being completed. Where "=" parts words, bash
// replaces only what follows it, so `before` stays empty; otherwise -P has to put "--x=" back in
// front. The blanks around $words and $word make the test match whole words only. Returning with
// COMPREPLY empty is how file names get offered, through `-o default`. The helpers print their
// lists, so no match simply prints nothing.
const std::string_view kBashCompletion = R"sh(# bash completion for zelk. Load it with:
#   eval "$(zelk completion bash)"
# bash 3.2, the macOS default, loads nothing through source <(...).

_zelk_words() {
    case "$1" in
@@WORDS@@    esac
}

_zelk_flags() {
    case "$1" in
@@FLAGS@@    esac
}

_zelk_values() {
    case "$1" in
@@VALUES@@    esac
}

_zelk_takes_value() {
    case "$1" in
        @@TAKES_VALUE@@) return 0 ;;
    esac
    return 1
}

_zelk_takes_key() {
    case "$1" in
        @@TAKES_KEY@@) return 0 ;;
    esac
    return 1
}

_zelk_keys='@@KEYS@@'

_zelk_takes_settable_key() {
    case "$1" in
        @@TAKES_SETTABLE_KEY@@) return 0 ;;
    esac
    return 1
}

_zelk_settable_keys='@@SETTABLE_KEYS@@'

_zelk() {
    local args=() cur prev='' path='' word words i n=0 extra=0 skip=0 before=''
    # --flag=value comes as three words where "=" parts words, as it does by default.
    for (( i = 1; i <= COMP_CWORD; i++ )); do
        word="${COMP_WORDS[i]}"
        if (( n > 0 )) && [[ "${args[n-1]}" == --*= || ( "${args[n-1]}" == --?* && "$word" == =* ) ]]; then
            args[n-1]="${args[n-1]}$word"
        else
            args[n]="$word"
            n=$((n + 1))
        fi
    done
    cur="${args[n-1]}"
    (( n > 1 )) && prev="${args[n-2]}"
    for (( i = 0; i < n - 1; i++ )); do
        word="${args[i]}"
        if (( skip )); then skip=0; continue; fi
        case "$word" in
            --*=*) continue ;;
            -*) _zelk_takes_value "$word" && skip=1; continue ;;
        esac
        words=" $(_zelk_words "$path") "
        if (( extra == 0 )) && [[ "$words" == *" $word "* ]]; then
            path="${path:+$path }$word"
        else
            extra=$((extra + 1))
        fi
    done
    COMPREPLY=()
    if (( skip )); then
        words="$(_zelk_values "$prev")"
        [[ -n "$words" ]] && COMPREPLY=($(compgen -W "$words" -- "$cur"))
        return 0
    fi
    if [[ "$cur" == --*=* ]]; then
        [[ "$COMP_WORDBREAKS" == *=* ]] || before="${cur%%=*}="
        COMPREPLY=($(compgen -P "$before" -W "$(_zelk_values "${cur%%=*}")" -- "${cur#*=}"))
        return 0
    fi
    if [[ "$cur" == -* ]]; then
        COMPREPLY=($(compgen -W "$(_zelk_flags "$path")" -- "$cur"))
        return 0
    fi
    (( extra > 0 )) && return 0
    if _zelk_takes_settable_key "$path"; then
        COMPREPLY=($(compgen -W "$_zelk_settable_keys" -- "$cur"))
    elif _zelk_takes_key "$path"; then
        COMPREPLY=($(compgen -W "$_zelk_keys" -- "$cur"))
    else
        COMPREPLY=($(compgen -W "$(_zelk_words "$path")" -- "$cur"))
    fi
    return 0
}

complete -o default -F _zelk zelk
)sh";

// The helpers answer through the array `reply`, which is local to _zelk and visible to the
// functions it calls. Their *) branch has to stay behind the inserted ones: it empties reply,
// which would otherwise keep the answer of an earlier call. The walk starts at 2 because zsh
// counts from 1 and words[1] is the command itself. The (Ie) subscript gives 0 unless a name
// equals the word exactly. compset -P takes "--flag=" off the word, so that the values are matched
// against the rest alone. compdef exists only after compinit, hence the test at the end.
const std::string_view kZshCompletion = R"sh(# zsh completion for zelk. Load it after compinit with:
#   source <(zelk completion zsh)

_zelk_words() {
    case "$1" in
@@WORDS@@        *) reply=() ;;
    esac
}

_zelk_flags() {
    case "$1" in
@@FLAGS@@        *) reply=() ;;
    esac
}

_zelk_values() {
    case "$1" in
@@VALUES@@        *) reply=() ;;
    esac
}

_zelk_takes_value() {
    case "$1" in
        @@TAKES_VALUE@@) return 0 ;;
    esac
    return 1
}

_zelk_takes_key() {
    case "$1" in
        @@TAKES_KEY@@) return 0 ;;
    esac
    return 1
}

_zelk_keys=(@@KEYS@@)

_zelk_takes_settable_key() {
    case "$1" in
        @@TAKES_SETTABLE_KEY@@) return 0 ;;
    esac
    return 1
}

_zelk_settable_keys=(@@SETTABLE_KEYS@@)

_zelk() {
    local word i extra=0 skip=0
    local -h path=''  # not the shell's own, which is PATH
    local -a reply names
    for (( i = 2; i < CURRENT; i++ )); do
        word=${words[i]}
        if (( skip )); then skip=0; continue; fi
        case $word in
            --*=*) continue ;;
            -*) _zelk_takes_value "$word" && skip=1; continue ;;
        esac
        _zelk_words "$path"
        names=(${reply%%:*})
        if (( extra == 0 && ${names[(Ie)$word]} )); then
            path=${path:+$path }$word
        else
            extra=$((extra + 1))
        fi
    done
    if (( skip )); then
        _zelk_values "${words[CURRENT-1]}"
        (( ${#reply} )) && compadd -a reply || _files
        return
    fi
    if [[ ${words[CURRENT]} == --*=* ]]; then
        _zelk_values "${words[CURRENT]%%=*}"
        compset -P '*='
        (( ${#reply} )) && compadd -a reply || _files
        return
    fi
    if [[ ${words[CURRENT]} == -* ]]; then
        _zelk_flags "$path"
        _describe -t options 'zelk option' reply
        return
    fi
    if (( extra > 0 )); then _files; return; fi
    if _zelk_takes_settable_key "$path"; then compadd -a _zelk_settable_keys; return; fi
    if _zelk_takes_key "$path"; then compadd -a _zelk_keys; return; fi
    _zelk_words "$path"
    if (( ${#reply} )); then _describe -t commands 'zelk command' reply; else _files; fi
}

if (( $+functions[compdef] )); then
    compdef _zelk zelk
else
    print -u2 'zelk completion: run compinit before loading this script'
fi
)sh";

// Since `-f` turns off fish's own file completion, each branch that wants file names calls
// __fish_complete_path itself. The helpers print name, tab and description, which fish shows as a
// described choice; the walk cuts off everything from the tab on before it compares names. prev
// ends as the last word before the cursor, which is the waiting flag when skip is 1. The '--*=*'
// case must stand before '-*', because switch takes the first match and such a word already has
// its value. $parts[1]=$values joins the flag to each value, so "--x" with a and b gives --x=a and
// --x=b.
const std::string_view kFishCompletion = R"sh(# fish completion for zelk. Load it with:
#   zelk completion fish | source

function __zelk_words
    switch $argv[1]
@@WORDS@@    end
end

function __zelk_flags
    switch $argv[1]
@@FLAGS@@    end
end

function __zelk_values
    switch $argv[1]
@@VALUES@@    end
end

function __zelk_takes_value
    contains -- $argv[1] @@TAKES_VALUE@@
end

function __zelk_takes_key
    contains -- $argv[1] @@TAKES_KEY@@
end

set -g __zelk_keys @@KEYS@@

function __zelk_takes_settable_key
    contains -- $argv[1] @@TAKES_SETTABLE_KEY@@
end

set -g __zelk_settable_keys @@SETTABLE_KEYS@@

function __zelk_complete
    set -l tokens (commandline -opc)
    set -l cur (commandline -ct)
    set -e tokens[1]
    set -l path ''
    set -l extra 0
    set -l skip 0
    set -l prev ''
    for word in $tokens
        set prev $word
        if test $skip = 1
            set skip 0
            continue
        end
        switch $word
            case '--*=*'
                continue
            case '-*'
                __zelk_takes_value $word; and set skip 1
                continue
        end
        set -l names (__zelk_words "$path" | string replace -r '\t.*' '')
        if test $extra = 0; and contains -- $word $names
            if test -z "$path"
                set path $word
            else
                set path "$path $word"
            end
        else
            set extra (math $extra + 1)
        end
    end
    if test $skip = 1
        set -l values (__zelk_values $prev)
        if test (count $values) -gt 0
            printf '%s\n' $values
        else
            __fish_complete_path $cur
        end
        return
    end
    if string match -q -- '--*=*' $cur
        set -l parts (string split -m 1 = -- $cur)
        set -l values (__zelk_values $parts[1])
        test (count $values) -gt 0; or set values (__fish_complete_path "$parts[2]")
        string join \n -- $parts[1]=$values
        return
    end
    if string match -q -- '-*' $cur
        __zelk_flags "$path"
        return
    end
    if test $extra -gt 0
        __fish_complete_path $cur
        return
    end
    if __zelk_takes_settable_key "$path"
        printf '%s\n' $__zelk_settable_keys
        return
    end
    if __zelk_takes_key "$path"
        printf '%s\n' $__zelk_keys
        return
    end
    set -l words (__zelk_words "$path")
    if test (count $words) -gt 0
        printf '%s\n' $words
    else
        __fish_complete_path $cur
    end
end

complete -c zelk -f -a '(__zelk_complete)'
)sh";

}  // namespace zelk::cli
