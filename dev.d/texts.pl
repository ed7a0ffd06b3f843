#!/usr/bin/perl
# The window's texts stand in the code in English, and their translations in app/assets/locales. Fails where one has
# lost a {placeholder} or the program's name, or a file isn't sorted; lists what isn't translated yet.
# With --list it only names the texts of the code, with --write it puts "Text<tab>Translation" lines from standard
# input into the file of the language that follows, and takes out those that the code no longer has.
use strict;
use warnings;
use utf8;
use JSON::PP;
binmode STDOUT, ':utf8';
binmode STDERR, ':utf8';

# Files whose sentences are for models, or are names: none is translated.
my $others = qr{_(?:test|bench|fuzz)\.cpp$|^app/(?:assets|client_tools|state/engine_link|state/git|start)/|
    ^app/chat/greeting|^app/state/(?:client_tools|thread_title)|^app/markdown/math_text|
    ^app/state/prompt_content|^app/folios/folio_tool|^app/(?:browser/browser_tools|desktop_control/without_worker)|^app/media/media_request|^app/desktop_control/(?:computer_use|script_worker|overlay\.)|^app/glide/model_turn|/releases\.h$}x;
# Here only what the code itself gives to translate(): the other sentences are for models.
my $only_translated = qr{^background/(?!store/preferences|providers/providers\.cpp|sign_ins|notes|cli_bridge/cli_status)};
# Of these only the titles, which stand before a sentence for the model.
my $titled = qr{^app/(?:chat/starter|state/project)_ideas};
my $names = qr{^(?:Zelk|0\ credentials|Antigravity|Claude\ Code|Muse\ Code|OpenAI|Anthropic|DeepSeek|LM\ Studio|Apple\ Intelligence|Ollama|GitHub|Git|Inter|Lobster|Syne|
    Instrument\ Serif|JetBrains\ Mono|Google|Brantel|Linux|SKILL\.md|X-.*|You\ are\ \w+|Picker|Timeout|Accept|Authorization|Bearer|Ctrl\b.*|Shift\b.*|Alt\b.*|Desktop|Enter|Esc|Tab|Didiv|Python|Markdown|GPT\ Image\ \d|DALL-E\ \d|Flux\ .*|OpenAI\ \w+|Veo|Sora|Grok\ Build|[A-Z]+|
    Asana|Atlassian|Canva|Cloudflare|Figma|Github|Glide|Intercom|Linear|Notion|Sentry|Slack|Smithery|Stripe|Supabase|
    Webflow|Ace|Biscuit|Duke|Merlin|Queenie|Rosie|AGENTS\.md|User-Agent|Id|Sheet1|(?:Browser|Emulation|Fetch|Input|Log|Page|Runtime|Storage|Target)\.\w+|Relationship|Target|Mozilla/.*|Zelk/.*|[\w+/]{60,}|
    Invalid\ (?:last\ symbol|padding|symbol)|\{error\}|\{from\}:|Unsupported\ document\ type:\ \.|
    Zelk\ whiteboard\.\ .*)$}x;

sub placeholders { my %all = map { $_ => 1 } $_[0] =~ /(\{\w+\})/g; return sort keys %all; }

sub texts_of_code {
    my %texts;
    for my $file (split /\n/, `git ls-files --cached --others --exclude-standard -- app background`) {
        next if $file !~ /\.(?:h|cpp)$/ || $file =~ $others || !-f $file;
        open my $in, '<:encoding(UTF-8)', $file or die "$file: $!";
        my $code = do { local $/; <$in> };
        $code =~ s/R"(\w*)\(.*?\)\1"/ /gs;
        $code =~ s{^\s*#.*$|(?<![:"])//[^\n]*}{}mg;
        $code =~ s/\b(?:fail|trace|state_path|member|font_named|error_named)\(\s*"[^"\n]*"/ /g;  # names of errors and such
        my $literal = qr/"(?:[^"\\\n]|\\.)*"/;
        if ($file =~ $titled) {
            while ($code =~ /\{\s*(?:root \? )?"([A-Z][^"]* [^"]*)"(?: : "([^"]*)")?,\s*"/g) {
                $texts{$_} = $file for grep { defined } $1, $2;
            }
            next;
        }
        while ($file !~ $only_translated && $code =~ /([=!]=\s*)?($literal(?:\s*$literal)*)/g) {
            my ($compared, $parts) = ($1, $2);
            my $text = join '', map { substr $_, 1, -1 } $parts =~ /$literal/g;
            $text =~ s/\\(["\\])/$1/g;
            next if $text !~ /^(?:[A-Z{]|\d+ [a-z])/ || $text !~ /[a-z]/ || $text =~ / $|^\{[^a-z]|[\\]/;
            next if $compared || $text =~ /^(?:[A-Z][a-z0-9]*){2,}$|\{\}|\{:|^(?!ASCII)[A-Z]{4,} |^[A-Z_]+=|\^\{|`$/ || $text =~ $names;
            $texts{$text} = $file;
        }
        $texts{$1} = $file while $code =~ /\.placeholder\s*=\s*"([^"\\]* or [^"\\]*)"/g;
        while ($code =~ /\b(?:translate|words)(?=(\((?:$literal|[^()"]|(?1))*\)))/g) {
            my $given = $1;
            $given =~ s/,\s*\{\{.*//s;  # what stands for the {placeholders}
            while ($given =~ /([=!]=\s*|\[)?($literal(?:\s*$literal)*)/g) {
                my ($compared, $parts) = ($1, $2);
                my $text = join '', map { substr $_, 1, -1 } $parts =~ /$literal/g;
                $text =~ s/\\(["\\])/$1/g;
                $texts{$text} = $file if !$compared && $text =~ /[a-z]/ && $text !~ $names;
            }
        }
        # Words within a sentence: {"hour", "1h", {…}}, {"offline", "it could not be reached"}
        $texts{$1 // $2} = $file while $code =~ /\{"([a-z]+)", "[^"]*\d[^"]*", \{|\{"\w*", "([a-z]+(?: [a-z-]+)+)"\}/g;
        # The crew's roles: "crew:scout", "Scout", "Finds the code and facts"
        while ($code =~ /"crew:\w+",\s*"(\w+)",\s*"([^"]+)"/g) { $texts{$_} = $file for $1, $2 }
    }
    return \%texts;
}

sub json_text { my $text = JSON::PP->new->allow_nonref->encode($_[0]); return $text; }

sub file_text {
    my ($table) = @_;
    return "{\n" . join(",\n", map { '  ' . json_text($_) . ': ' . json_text($table->{$_}) } sort keys %$table) . "\n}\n";
}

sub read_table {
    my ($path) = @_;
    return ({}, '') if !-f $path;
    open my $in, '<:encoding(UTF-8)', $path or die "$path: $!";
    my $text = do { local $/; <$in> };
    my $table = eval { JSON::PP->new->decode($text) };
    die "$path is no JSON object: $@" if ref $table ne 'HASH';
    return ($table, $text);
}

my $code = texts_of_code();
if (@ARGV && $ARGV[0] eq '--list') {
    print "$_\n" for sort keys %$code;
    exit;
}
if (@ARGV && $ARGV[0] eq '--write') {
    my $path = "app/assets/locales/$ARGV[1].json";
    my ($table) = read_table($path);
    binmode STDIN, ':utf8';
    while (my $line = <STDIN>) {
        chomp $line;
        my ($text, $translation) = split /\t/, $line, 2;
        $table->{$text} = $translation if defined $translation && length $translation;
    }
    delete $table->{$_} for grep { !exists $code->{$_} } keys %$table;
    open my $out, '>:encoding(UTF-8)', $path or die "$path: $!";
    print $out file_text($table);
    exit;
}

my ($faults, %missing) = (0);
for my $path (sort glob 'app/assets/locales/*.json') {
    my ($language) = $path =~ m{([^/]+)\.json$};
    my ($table, $text) = read_table($path);
    my $complain = sub { print "$path: $_[0]\n"; ++$faults; };
    $complain->('not sorted, or not a line for each text: perl dev.d/texts.pl --write ' . $language . ' </dev/null')
        if $text ne file_text($table);
    for my $key (sort keys %$table) {
        next $complain->("no text: $key") if ref $table->{$key};
        my @lost = grep { index($table->{$key}, $_) < 0 } placeholders($key);
        push @lost, 'Zelk' if $key =~ /Zelk/ && $table->{$key} !~ /Zelk/;
        $complain->("@lost is lost in: $key") if @lost;
    }
    push @{$missing{$_}}, $language for grep { !exists $table->{$_} } keys %$code;
}
print "not translated yet (@{$missing{$_}}): $_\n" for sort keys %missing;
exit($faults ? 1 : 0);
